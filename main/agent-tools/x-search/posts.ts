/**
 * Returns the number of the post that a link leads to. Links come in several forms: with the author, without, or with what to show of the
 * post.
 */
export function statusId(link: string): string | undefined {
  const url = URL.parse(link.trim())
  if (!url || !/^(?:(?:www|mobile)\.)?(?:x|twitter)\.com$/.test(url.hostname)) return undefined
  return /^\/(?:i\/web|i|\w+)\/status(?:es)?\/(\d+)/.exec(url.pathname)?.[1]
}

/** Returns the day after a date such as 2026-12-22. Returns anything that isn't a date unchanged. */
export function nextDay(date: string): string {
  const day = new Date(`${date.slice(0, 10)}T00:00:00Z`)
  if (Number.isNaN(day.getTime())) return date
  day.setUTCDate(day.getUTCDate() + 1)
  return day.toISOString().slice(0, 10)
}
