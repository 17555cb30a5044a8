import type { Release } from '../../../../shared/updates.ts'

/** `poster` is the picture, or what a video shows until it plays. */
type Media = { poster: string; video?: string }
export type Feature = { title: string; line: string; media?: Media; version: string }
type WhatsNew = {
  features: Feature[]
  /** Whether the pictures aren't available yet. */
  waiting: boolean
}

const WAITS_FOR_MS = 86_400_000

const WHATS_NEW_HEADING = /^##[ \t]+what['’]s new[ \t]*$/im
const NEXT_SECTION = /^##[ \t]/m
/** Internal notes. A comment below a feature is indented and names its picture, so it doesn't match. */
const NOTE = /^<!--([^]{0,4000}?)-->/gm
const STATUS = /^[ \t]*status[ \t]*:[ \t]*(\w+)[ \t]*$/im
const FEATURE = /^[-*+][ \t]+\*\*([^*]+)\*\*(.*)$/
const MEDIA = /^<!--\s*(?:picture:\s*(\S+)|poster:\s*(\S+)\s+video:\s*(\S+))\s*-->$/i

/** The section of the notes that lists the new features. */
function whatsNewSection(body: string): { start: number; end: number; text: string } | undefined {
  const heading = WHATS_NEW_HEADING.exec(body)
  if (!heading) return undefined
  const from = heading.index + heading[0].length
  const next = body.slice(from).search(NEXT_SECTION)
  const end = next < 0 ? body.length : from + next
  return { start: heading.index, end, text: body.slice(from, end) }
}

/** The rest of a release's notes. */
export function detailOf({ body }: Pick<Release, 'body'>): string {
  const section = whatsNewSection(body)
  return (section ? body.slice(0, section.start) + body.slice(section.end) : body).trim()
}

/** `location` is the only web folder from which pictures and videos may come. If it is "", there are none. */
export function mediaOf(line: string, location: string): Media | undefined {
  const [, picture, poster, video] = MEDIA.exec(line.trim()) ?? []
  const [ownPicture, ownPoster, ownVideo] = [picture, poster, video].map((address) => fromBucket(address, location))
  if (ownPicture) return { poster: ownPicture }
  return ownPoster && ownVideo && URL.parse(ownVideo)?.pathname.endsWith('.mp4') ? { poster: ownPoster, video: ownVideo } : undefined
}

/** The normalized URL, if it is in the folder. Normalizing removes any "..". */
function fromBucket(address: string | undefined, location: string): string | undefined {
  const folder = URL.parse(location.replace(/\/*$/, '/'))
  const found = address === undefined ? undefined : URL.parse(address)
  return folder && found?.href.startsWith(folder.href) ? found.href : undefined
}

/** `now` is when the release was fetched. */
export function whatsNewOf(
  { body, publishedAt, version }: Release,
  { mediaLocation, now }: { mediaLocation: string; now: number },
): WhatsNew | undefined {
  const section = whatsNewSection(body)
  if (!section) return undefined
  let status: string | undefined
  const text = section.text.replace(NOTE, (_, note: string) => {
    status ??= STATUS.exec(note)?.[1].toLowerCase()
    return ''
  })
  const features: Feature[] = []
  for (const line of text.split('\n')) {
    const [, title, rest] = FEATURE.exec(line.trim()) ?? []
    const last = features.at(-1)
    if (title !== undefined) features.push({ title: title.trim(), line: rest.trim(), version })
    else if (last && !last.media && /^\s/.test(line)) last.media = mediaOf(line, mediaLocation)
  }
  if (!features.length) return undefined
  return { features, waiting: status === 'pending' && now - Date.parse(publishedAt) < WAITS_FOR_MS }
}
