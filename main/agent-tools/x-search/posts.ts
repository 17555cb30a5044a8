/** The number of the post that a link leads to. Links name it in several ways: by its author, by none, with what to show of it. */
export function statusId(link: string): string | undefined {
  const url = URL.parse(link.trim())
  if (!url || !/^(?:(?:www|mobile)\.)?(?:x|twitter)\.com$/.test(url.hostname)) return undefined
  return /^\/(?:i\/web|i|\w+)\/status(?:es)?\/(\d+)/.exec(url.pathname)?.[1]
}

/** The day after a date, as in 2026-12-22; a date that is none stays as it is. */
export function nextDay(date: string): string {
  const day = new Date(`${date.slice(0, 10)}T00:00:00Z`)
  if (Number.isNaN(day.getTime())) return date
  day.setUTCDate(day.getUTCDate() + 1)
  return day.toISOString().slice(0, 10)
}
