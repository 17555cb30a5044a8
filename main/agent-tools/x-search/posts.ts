import { z } from 'zod'

export const PostSchema = z.object({
  url: z.string().describe("The post's link."),
  date: z.string().describe('When it was posted, as in 2026-12-21T18:30:00Z; the day alone where no time is known.'),
  author: z.string().describe('The handle of its author, without the at sign.'),
  text: z.string().describe('Its words exactly as written.'),
})
export type Post = z.infer<typeof PostSchema>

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
