import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

const tint = (token: string, percent: number) => `color-mix(in srgb, var(${token}) ${percent}%, transparent)`

const surfaces = EditorView.theme({
  '&': { height: '100%', color: 'var(--editor-foreground)', backgroundColor: 'var(--editor-surface)' },
  '&.cm-focused, .cm-content:focus-visible': { outline: 'none' },
  '.cm-scroller': {
    fontFamily: "ui-monospace, 'Cascadia Code', 'JetBrains Mono', Consolas, monospace",
    fontVariantLigatures: 'none',
    lineHeight: '20px',
    wordSpacing: 'normal',
  },
  '.cm-scroller::-webkit-scrollbar': { width: '8px', height: '8px' },
  '.cm-content': { padding: '8px 0', cursor: 'text', userSelect: 'text', WebkitUserSelect: 'text' },
  '.cm-cursor': { borderLeft: '2px solid var(--editor-foreground)' },
  '.cm-gutters': { border: 'none', color: 'var(--editor-muted)', backgroundColor: 'var(--editor-surface)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '48px', padding: '0 12px' },
  '.cm-activeLine': { backgroundColor: tint('--foreground', 4) },
  '.cm-activeLineGutter': { color: 'var(--editor-foreground)', backgroundColor: 'transparent' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    background: 'var(--terminal-selection)',
  },
  '.cm-searchMatch': { backgroundColor: tint('--warning', 25) },
  '.cm-searchMatch-selected': { backgroundColor: 'transparent', outline: '1px solid var(--warning-mark)' },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: tint('--foreground', 15) },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: 'transparent' },
  '.cm-specialChar': { color: 'var(--editor-invalid)', unicodeBidi: 'isolate' },
  '.cm-invisible::after': { content: '"•"' },
})

const syntax = HighlightStyle.define([
  { tag: tags.keyword, color: 'var(--editor-keyword)' },
  { tag: [tags.string, tags.regexp, tags.inserted], color: 'var(--editor-string)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], color: 'var(--editor-number)' },
  { tag: tags.comment, color: 'var(--editor-comment)' },
  { tag: [tags.typeName, tags.className, tags.namespace], color: 'var(--editor-type)' },
  {
    tag: [
      tags.function(tags.variableName),
      tags.definition(tags.variableName),
      tags.standard(tags.variableName),
      tags.propertyName,
      tags.link,
    ],
    color: 'var(--editor-function)',
  },
  { tag: [tags.operator, tags.escape], color: 'var(--editor-operator)' },
  { tag: [tags.meta, tags.deleted], color: 'var(--editor-meta)' },
  { tag: tags.invalid, color: 'var(--editor-invalid)' },
  { tag: [tags.heading, tags.strong], fontWeight: 'bold' },
  { tag: tags.emphasis, fontStyle: 'italic' },
])

/** The look and the colours name CSS variables only, so the editor needs no update when the theme changes. */
export const editorTheme = [surfaces, syntaxHighlighting(syntax)]
