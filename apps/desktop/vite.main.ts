import { join } from 'node:path'
import { defineConfig } from 'vite'

/**
 * The main process. What is loaded on demand stays in files of its own, so that the first instruction decides before
 * the rest is read. All files lie side by side: `import.meta.dirname` is the same in every module. Packages from npm
 * are loaded from node_modules.
 */
export default defineConfig({
  root: import.meta.dirname,
  publicDir: false,
  ssr: { noExternal: [/^@kelvaron\//] },
  build: {
    ssr: join(import.meta.dirname, 'main/main.ts'),
    outDir: join(import.meta.dirname, 'dist/main'),
    emptyOutDir: false,
    target: 'node24',
    sourcemap: true,
    rolldownOptions: {
      output: { format: 'es', entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
})
