import { registerHooks } from 'node:module'

const NATIVE_BUILD = /^@img\/sharp-linux[^/]*\/sharp\.node$/

/**
 * On Linux the native build of `sharp` brings a second GLib into the process of Electron, and newer ones end it for that.
 * The WebAssembly build needs no library of the system.
 */
export function avoidNativePictures(): void {
  if (process.platform !== 'linux') return
  registerHooks({
    resolve(name, context, next) {
      // then `sharp` takes the other one by itself
      if (NATIVE_BUILD.test(name)) throw new Error(`${name} must not be loaded into Electron`)
      return next(name, context)
    },
  })
}
