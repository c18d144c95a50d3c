/** The text behind `#` in the page's address: which screen this window shows. */
export function readRoute(hash: string): string {
  return hash.replace(/^#/, '') || '/main'
}

/** The route without its query. */
export function routePath(route: string): string {
  return route.split('?', 1)[0] || '/main'
}
