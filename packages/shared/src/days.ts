export const twoDigits = (value: number) => String(value).padStart(2, '0')

/** The local date as `2026-03-09`; such keys sort like their days. */
export function dayKeyOf(time: number | Date): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

export function isDayKey(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text)
}
