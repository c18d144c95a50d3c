import { join } from 'node:path'
import { defineConfig } from 'vite'

/** The page bridge, one file for each host (the mode): a sandboxed preload cannot load modules of its own. */
export default defineConfig(({ mode }) => {
  const electron = mode === 'electron'
  return {
    root: import.meta.dirname,
    publicDir: false,
    build: {
      outDir: join(import.meta.dirname, 'dist/bridge'),
      emptyOutDir: false,
      target: 'chrome120',
      sourcemap: electron,
      minify: false,
      lib: {
        entry: join(import.meta.dirname, `bridge/preload-${mode}.ts`),
        name: 'pageBridge',
        formats: [electron ? 'cjs' : 'iife'],
        fileName: () => `preload-${mode}.${electron ? 'cjs' : 'js'}`,
      },
      rolldownOptions: { external: electron ? ['electron'] : [] },
    },
  }
})
