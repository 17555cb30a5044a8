/*
 * Defines the agent's two commands for X: a search that works its way back in time, and a reader
 * for the thread around one post. Both check their input before they load the search module, hand
 * searchOnce a prompt with matching tool options, and sort and cut the posts themselves, whatever
 * order the model used. The search repeats this, each time up to the oldest day gathered so far,
 * and merges the pages by status number. It ends when it has enough posts, when a page brings
 * nothing new, when there is no usable date, or after MAX_PAGES. The thread takes a single
 * request.
 */
import { z } from 'zod'
import { carried } from '../../base/turns/system-note.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { defineCapability, type Capability } from '../capabilities/capability.ts'
import { nextDay, PostSchema, statusId, type Post } from './posts.ts'

/**
 * Caps the requests that one search can cost; a search that reaches it returns what it has, even
 * if that is less than the limit.
 */
const MAX_PAGES = 4
const MOST_POSTS = 100

const limit = z.number().int().min(1).max(MOST_POSTS).default(20).describe('the most posts to get')
const media = z.boolean().default(false).describe("look at the posts' images and videos too")
const handle = z.string().transform((written) => written.trim().replace(/^@/, ''))
const day = z.iso.date()

const text = (posts: readonly Post[]): string =>
  carried(posts.map((post) => `@${post.author}  ${post.date}  ${post.url}\n${post.text}`).join('\n\n')) || 'No posts found.'

/**
 * One switch for the person, two for the tool. When off, the empty object adds no keys where it is
 * spread.
 */
const bothSwitches = (isOn: boolean) => (isOn ? { enableImageUnderstanding: true, enableVideoUnderstanding: true } : {})

export const xSearch = defineCapability({
  name: 'x.search',
  summary: "Finds posts on X, newest first, through the user's Grok account.",
  input: z.object({
    query: z.string().default('').describe('what the posts are about'),
    by: z.array(handle).default([]).describe('only posts by this handle; repeat it for several'),
    exclude: z.array(handle).default([]).describe('no posts by this handle; repeat it for several'),
    since: day.optional().describe('only posts from this day on, as 2026-12-21'),
    until: day.optional().describe('only posts up to this day, as 2026-12-21'),
    limit,
    media,
  }),
  output: z.array(PostSchema),
  async run({ by, exclude, limit: wanted, media: withMedia, query, since, until }, { chatId, sessionId, signal }): Promise<Post[]> {
    const words = query.trim()
    // Either words or a handle will do: with handles alone, the prompt asks for the latest posts
    // by those authors.
    if (!words && !by.length) throw new Error('search: what to search for? Give words, --from <handle>, or both.')
    if (by.length && exclude.length) throw new Error("--from and --exclude can't be used together.")
    const authors = by.map((name) => `@${name}`).join(', ')
    const { searchOnce } = await import('./search-once.ts')
    // Keyed by status number, so a post that comes back under another form of its link still
    // counts once.
    const gathered = new Map<string, Post>()
    // The last day to include. It starts at the person's own bound, if any, and moves back after
    // each page.
    let upTo: string | undefined = until
    for (let page = 0; page < MAX_PAGES && gathered.size < wanted; page++) {
      // The filter gets the day after upTo while the prompt names upTo itself: 2026-03-02 goes out
      // as toDate 2026-03-03. Spreading the 0 or false of an unmet condition adds nothing, so
      // unused filters are left out altogether. The prompt asks only for what is still missing,
      // such as 3 posts when 2 of 5 are gathered.
      const posts = await searchOnce({
        chatId,
        sessionId,
        signal,
        options: {
          ...(by.length && { allowedXHandles: by }),
          ...(exclude.length && { excludedXHandles: exclude }),
          ...(since !== undefined && { fromDate: since }),
          ...(upTo !== undefined && { toDate: nextDay(upTo) }),
          ...bothSwitches(withMedia),
        },
        prompt: [
          words ? `Posts about: ${words}` : `The latest posts by ${authors}.`,
          words && by.length > 0 && `Only posts by ${authors}.`,
          since !== undefined && `Posted on or after ${since}.`,
          upTo !== undefined && `Posted on or before ${upTo}.`,
          `Newest first, at most ${wanted - gathered.size} posts.`,
        ],
      })
      // Pages overlap by a day, so repeats are normal. A page with nothing but repeats means that
      // going on would ask the same question again.
      const fresh = posts.filter(({ url }) => !gathered.has(keyOf(url)))
      if (!fresh.length) break
      for (const post of fresh) gathered.set(keyOf(post.url), post)
      // Cuts 2026-03-02T10:00:00Z to 2026-03-02. That day is asked for again rather than skipped,
      // because the page may have ended partway through it.
      upTo = oldestFirst([...gathered.values()])[0].date.slice(0, 'YYYY-MM-DD'.length)
      // If the model wrote the date in words, there is no day to continue from.
      if (!day.safeParse(upTo).success) break
    }
    // Reversed before the cut, so that when there are too many posts the oldest are dropped.
    return oldestFirst([...gathered.values()])
      .toReversed()
      .slice(0, wanted)
  },
  text,
  surfaces: {
    cli: { flagNames: { by: 'from' }, positional: ['query'], rest: true, words: ['x', 'search'] },
    script: { positional: ['query'] },
  },
})

export const xThread = defineCapability({
  name: 'x.thread',
  summary: 'Reads the thread around a post on X, oldest first.',
  input: z.object({ url: z.string().describe('the link of the post'), limit, media }),
  output: z.array(PostSchema),
  async run({ limit: wanted, media: withMedia, url }, { chatId, sessionId, signal }): Promise<Post[]> {
    // A link to a profile, for instance, has no status number and is refused before any request.
    if (statusId(url) === undefined) throw new Error('thread: which post? Give its link, https://x.com/<handle>/status/<id>.')
    const { searchOnce } = await import('./search-once.ts')
    const posts = await searchOnce({
      chatId,
      sessionId,
      signal,
      options: bothSwitches(withMedia),
      prompt: [
        `The thread of this post: ${url}`,
        'The posts it replies to, the post itself, and its replies, oldest first.',
        `At most ${wanted} posts.`,
      ],
    })
    // Cut from the end: a thread longer than the limit keeps its beginning.
    return oldestFirst(posts).slice(0, wanted)
  },
  text,
  surfaces: { cli: { positional: ['url'], words: ['x', 'thread'] }, script: { positional: ['url'] } },
})

export const X_CAPABILITIES: readonly Capability[] = [xSearch, xThread]

/** Whether an account for searching X is connected. Without one, the commands say how to get it, and help leaves them out. */
export const canSearchX = (): boolean =>
  hasWorkspaceConfig() && (getWorkspaceConfig().getAIProviderConfigs?.() ?? []).some(({ type }) => type === 'grok-account')

/** Identifies a post, whichever of its links is given. */
const keyOf = (url: string): string => statusId(url) ?? url
/**
 * ISO dates compare correctly as plain strings. A day alone sorts before the same day with a time,
 * and posts with equal dates keep their order. The array passed in isn't changed.
 */
const oldestFirst = (posts: readonly Post[]): Post[] =>
  posts.toSorted((one, other) => (one.date === other.date ? 0 : one.date < other.date ? -1 : 1))
