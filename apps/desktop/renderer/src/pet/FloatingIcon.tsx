export function FloatingIcon() {
  return null
}
