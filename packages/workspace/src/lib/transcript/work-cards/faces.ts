/*
 * Turns a card from cardsOf into what the chat draws: a `view` name, a title and the data for that
 * view. workCardPaths lists the card's file paths, and workCardFace takes the resulting `places`
 * map and hands the card to one function per kind. Those functions read the card's steps through
 * shownOf, which keeps their order, so the last entry is the newest call. A file without a place
 * never causes an error, but leads to a view or title that needs no file. Nothing is stored
 * between calls.
 */
import type { GeneratedImage, ShownFile, ShownImage, StepShows, StepStatus } from '../step-part.ts'
import { nameOf, writtenFileShows } from '../written-file.ts'
import type { WorkCard } from './cards.ts'

/** How many of a card's latest images are shown as thumbnails below the newest one. */
const STRIP_LENGTH = 5

/** A file on this computer. `version` changes when the file is written again, so that the new content is shown. */
export type CardPicture = { place: string; version?: number }

/** What a card currently shows. The chat draws each `view` differently. */
export type WorkCardFace = { title: string } & (
  | { view: 'page/picture'; isGoing: boolean; url?: string }
  | { view: 'images/opening'; meta: string }
  | { view: 'images/pictures'; meta: string; newest: CardPicture; strip: CardPicture[] }
  | { view: 'generated/generating' }
  | { view: 'generated/picture'; picture: CardPicture }
  | { view: 'files/page'; meta?: string; isWriting: boolean; path: string; place?: string; source?: string; version?: number }
  | { view: 'files/writing' | 'files/words'; meta?: string; path: string; words: string }
  | { view: 'files/picture'; meta?: string; picture: CardPicture }
  | { view: 'files/none'; meta?: string; path?: string }
)

/** The page that the agent is currently using. */
type DrivenPage = { title?: string; url?: string }
/** Maps the paths from `workCardPaths` to paths on this computer. Null or missing if a file can't be reached. */
type CardPlaces = Readonly<Record<string, string | null | undefined>>

/** The paths of a card's files, as written in its calls. */
export function workCardPaths({ changedFile, steps }: WorkCard): string[] {
  // Pages are left out because they have a URL rather than a file, and so are calls whose path
  // isn't known yet.
  const shown = steps.flatMap(({ shows }) => (shows && shows.kind !== 'page' && shows.path ? [shows.path] : []))
  return changedFile ? [changedFile.path, ...shown] : shown
}

export function workCardFace(card: WorkCard, { drivenPage, places }: { drivenPage?: DrivenPage; places: CardPlaces }): WorkCardFace {
  switch (card.kind) {
    case 'page':
      return pageFace(card, drivenPage)
    case 'images':
      return imagesFace(card, places)
    case 'generated':
      return generatedFace(card, places)
    case 'files':
      return filesFace(card, places)
  }
}

function pageFace(card: WorkCard, drivenPage: DrivenPage | undefined): WorkCardFace {
  // `||` also passes over empty strings, so an empty URL from the driven page falls back to the
  // newest step that has one.
  const url = drivenPage?.url || shownOf(card, 'page').findLast((shown) => shown.url)?.url
  const isGoing = card.steps.some(({ status }) => status !== 'done' && status !== 'failed')
  const host = url === undefined ? undefined : URL.parse(url)?.host
  const title = drivenPage?.title || host || (isGoing ? 'Opening a page' : 'Browser')
  return { view: 'page/picture', isGoing, title, ...(url === undefined ? {} : { url }) }
}

function imagesFace(card: WorkCard, places: CardPlaces): WorkCardFace {
  const images = shownOf(card, 'image')
  const newest = images.at(-1)
  // The count includes images that can't be reached, so it can be higher than the number of
  // thumbnails.
  const face = { meta: images.length > 1 ? `${images.length} images` : 'Opened', title: newest?.path ? nameOf(newest.path) : 'An image' }
  const picture = newest && pictureOf(newest, places)
  // Only the newest image decides this: if it has no place, earlier ones that do aren't shown
  // either.
  if (!picture) return { view: 'images/opening', ...face }
  // The slice is taken before unreachable images are dropped, so a gap isn't filled by an older
  // image. It includes the newest one, and a single image gets no strip.
  const latest = images.length > 1 ? images.slice(-STRIP_LENGTH) : []
  return { view: 'images/pictures', ...face, newest: picture, strip: latest.flatMap((image) => pictureOf(image, places) ?? []) }
}

function generatedFace(card: WorkCard, places: CardPlaces): WorkCardFace {
  // Calls of this kind share a card, so a new call without a picture brings back the generating
  // view even if an earlier one has finished.
  const newest = shownOf(card, 'generated').at(-1)
  const picture = newest && pictureOf(newest, places)
  if (!picture) return { view: 'generated/generating', title: 'Generating the image' }
  return { view: 'generated/picture', picture, title: newest.path ? nameOf(newest.path) : 'An image' }
}

function filesFace(card: WorkCard, places: CardPlaces): WorkCardFace {
  const written = shownOf(card, 'file').at(-1)
  const path = card.changedFile?.path ?? written?.path
  // A card made from a shell call's changed file has no `written` entry, so it never counts as
  // being written.
  const isWriting = written !== undefined && written.status !== 'done'
  const isNew = card.changedFile?.isNew ?? written?.isNew
  // Being written takes precedence over new or updated. If it isn't known whether the file is new,
  // `meta` is left out.
  const meta = isWriting ? 'Writing' : isNew === undefined ? undefined : isNew ? 'New file' : 'Updated'
  const face = { title: path ? nameOf(path) : 'A file', ...(meta ? { meta } : {}) }
  if (!path) return { view: 'files/none', ...face }

  const place = placeOf(path, places)
  const version = written?.modifiedAt === undefined ? {} : { version: written.modifiedAt }
  const shows = writtenFileShows(path)
  if (shows === 'page') {
    const source = written?.source === undefined ? {} : { source: written.source }
    return { view: 'files/page', ...face, isWriting, path, ...(place ? { place } : {}), ...source, ...version }
  }
  // A finished picture skips its text even if the call recorded some: a.svg with the words "<svg"
  // is drawn as a picture once done.
  const isFinishedPicture = shows === 'picture' && !isWriting
  if (written?.words !== undefined && !isFinishedPicture) {
    const view = written.status === 'writing' ? 'files/writing' : 'files/words'
    return { view, ...face, path: written.path, words: written.words }
  }
  // Without a place only the name is left: a changed a.md with empty `places` becomes files/none,
  // titled a.md.
  return place ? { view: 'files/picture', ...face, picture: { place, ...version } } : { view: 'files/none', ...face, path }
}

type ShownOf<Kind extends StepShows['kind']> = Extract<StepShows, { kind: Kind }> & { status: StepStatus }

/** What the card's steps of one kind show, with the status of each call. */
function shownOf<Kind extends StepShows['kind']>({ steps }: WorkCard, kind: Kind): ShownOf<Kind>[] {
  // The cast is needed because comparing `kind` with a generic value doesn't narrow the union for
  // TypeScript.
  return steps.flatMap(({ shows, status }) => (shows?.kind === kind ? [{ ...shows, status } as ShownOf<Kind>] : []))
}

function pictureOf({ modifiedAt, path }: GeneratedImage | ShownFile | ShownImage, places: CardPlaces): CardPicture | undefined {
  const place = path && placeOf(path, places)
  return place ? { place, ...(modifiedAt === undefined ? {} : { version: modifiedAt }) } : undefined
}

/**
 * Paths come from calls and can be any text. Without the own-property check, a file named
 * "constructor" would find the member inherited from Object.prototype. Null becomes undefined, so
 * callers have one value for unreachable.
 */
const placeOf = (path: string, places: CardPlaces) => (Object.hasOwn(places, path) ? (places[path] ?? undefined) : undefined)
