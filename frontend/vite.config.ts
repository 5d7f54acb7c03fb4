import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'

import { licences } from './licences.ts'

export default defineConfig({
  plugins: [react({ jsxImportSource: '@/ui/jsx' }), tailwindcss(), licences()],
  resolve: { tsconfigPaths: true },
  server: { port: 1420, strictPort: true },
  worker: { format: 'es' },
  build: {
    // The web view is the one that ships with Debian 12 and its updates.
    target: 'safari18',
    // The polyfill would fetch the page's own files, which the policy refuses.
    modulePreload: { polyfill: false },
    emptyOutDir: true,
    assetsInlineLimit: 0,
    // In kB. Nothing comes over a network.
    chunkSizeWarningLimit: 1000,
    rolldownOptions: { input: { main: 'index.html' } },
  },
  // ctest ends what hangs; a busy machine alone must not fail a test.
  test: { environment: 'happy-dom', testTimeout: 120_000, hookTimeout: 120_000 },
})
