/** The cloud that `npm start` runs on this computer lies under a random path, and lets its user in without an account. */
export function isOwnCloud(address: string): boolean {
  return /^http:\/\/127\.0\.0\.1:\d+\/[\w-]{24}$/.test(address)
}
