import type { PermissionAnswer } from '@tesselwick/desktop/types/partitions.ts'
import { CAPTURE_KINDS, type CaptureKind, type CaptureKinds, type PageCapture } from '../../../src/shared/browser/captures.ts'

/** What is known of one page and the microphone and camera. */
export type PageCaptureState = {
  /** The question that waits for the person. Requests of one site share it. */
  ask: CaptureAsk | null
  /** The origin that was let have its devices for this visit; empty for none. */
  granted: string
  /** Which of them: who may hear the person may not see them yet. */
  grantedKinds: CaptureKinds
  /** What frames in the page were let have. Nobody can tell when they are done with it. */
  frames: CaptureKinds
  /** What the page says it captures. */
  using: CaptureKinds
  paused: boolean
  refused: (CaptureKinds & { origin: string }) | null
  blocked: CaptureKinds | null
  /** Who had the last answer: the page, or a frame of another site in it. Empty before any. */
  about: string
  system: PageCapture['system']
  /** Counts the page's documents: what was asked for one is not given to the next. */
  visit: number
}
type CaptureAsk = {
  origin: string
  types: Set<CaptureKind>
  /** Those that a frame in the page asks for. */
  frameTypes: Set<CaptureKind>
  answers: ((answer: PermissionAnswer) => void)[]
}

export const kindsOf = (types: Iterable<CaptureKind>): CaptureKinds => {
  const asked = new Set(types)
  return { audio: asked.has('audio'), video: asked.has('video') }
}
export const either = (one: CaptureKinds, other: CaptureKinds): CaptureKinds => ({
  audio: one.audio || other.audio,
  video: one.video || other.video,
})
export const isAny = (kinds: CaptureKinds): boolean => CAPTURE_KINDS.some((kind) => kinds[kind])

export const createCaptureState = (): PageCaptureState => ({
  ask: null,
  granted: '',
  grantedKinds: kindsOf([]),
  frames: kindsOf([]),
  using: kindsOf([]),
  paused: false,
  refused: null,
  blocked: null,
  about: '',
  system: null,
  visit: 0,
})

export const usingOf = ({ frames, using }: PageCaptureState): CaptureKinds => either(frames, using)

/** A page of a file of this computer stands for itself alone. Empty for a page that nobody could know again. */
export function originOf(address: string): string {
  const url = URL.parse(address)
  if (url?.protocol === 'file:') return url.pathname.length > 1 ? `file://${url.pathname}` : ''
  return url && url.origin !== 'null' ? url.origin : ''
}
