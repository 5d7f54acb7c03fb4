import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  plugins: [react(), tailwindcss()],
  resolve: { tsconfigPaths: true },
  server: { port: 1420, strictPort: true },
  build: {
    // The web view is the one that ships with Debian 12 and its updates.
    target: 'safari18',
    // The polyfill would fetch the page's own files, which the policy refuses.
    modulePreload: { polyfill: false },
    emptyOutDir: true,
    rolldownOptions: { input: { main: 'index.html' } },
  },
  test: { environment: 'happy-dom' },
})
