/** A shortcut as it is written on the keys: "Ctrl+Shift+T". */
export function Keys({ text }: { text: string }) {
  return (
    <kbd className="font-brand text-xs text-muted-foreground in-data-highlighted:text-current in-[button]:text-current">
      {text.split('+').filter(Boolean).join(' ')}
    </kbd>
  )
}
