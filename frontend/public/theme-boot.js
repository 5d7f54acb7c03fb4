(() => {
  const schemes = {"nord":"dark","dracula":"dark","catppuccin-mocha":"dark","tokyo-night":"dark","gruvbox-dark":"dark","rose-pine":"dark","everforest":"dark","catppuccin-latte":"light","gruvbox-light":"light","rose-pine-dawn":"light"}
  const retired = {"clay":"gruvbox-dark","grape":"dracula","icy-blue":"nord","raspberry-blue":"tokyo-night","celadon":"everforest","cherry":"rose-pine"}
  let theme = 'dark'
  try {
    theme = localStorage.getItem('velith-theme') || localStorage.getItem('theme') || 'dark'
  } catch {}
  if (Object.hasOwn(retired, theme)) theme = retired[theme]
  const isPalette = Object.hasOwn(schemes, theme)
  const isLight = isPalette
    ? schemes[theme] === 'light'
    : theme === 'light' || (theme === 'system' && !matchMedia('(prefers-color-scheme: dark)').matches)
  const root = document.documentElement
  root.classList.add(isLight ? 'light' : 'dark')
  if (isPalette) root.classList.add(theme)
  root.style.colorScheme = isLight ? 'light' : 'dark'
})()
