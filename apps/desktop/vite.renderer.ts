import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** The pages. They are opened as files, so every address in them is relative. */
export default defineConfig({
  root: join(import.meta.dirname, 'renderer'),
  base: './',
  plugins: [react()],
  build: {
    outDir: join(import.meta.dirname, 'dist/renderer'),
    emptyOutDir: false,
    target: 'chrome120',
    sourcemap: true,
    chunkSizeWarningLimit: 2_000,
  },
})
