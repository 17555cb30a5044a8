import type { PermissionAnswer } from '@tesselwick/desktop/types/partitions.ts'
import { CAPTURE_KINDS, type CaptureKind, type CaptureKinds, type PageCapture } from '../../../src/shared/browser/captures.ts'

export type FrameKinds = ReadonlyMap<string, CaptureKinds>

/** What is known about a page's use of the microphone and camera. */
export type PageCaptureState = {
  /** The open question to the person. Requests from the same site share it. */
  ask: CaptureAsk | null
  /** The origin that was granted devices for this visit; empty if none was. */
  granted: string
  /** Which devices were granted. A site that may use the microphone may not be allowed the camera. */
  grantedKinds: CaptureKinds
  /** What each frame in the page was granted or reports that it is capturing, by the frame's id. */
  frames: FrameKinds
  /** What the page reports that it is capturing. */
  using: CaptureKinds
  paused: boolean
  /** The person stopped the page, and a frame of it hasn't answered in time that it captures nothing any more. */
  isUnstoppable: boolean
  refused: (CaptureKinds & { isAgents: boolean; origin: string }) | null
  blocked: CaptureKinds | null
  /** The origin that was last given an answer: the page's own, or that of a frame from another site. Empty before the first answer. */
  about: string
  system: PageCapture['system']
  /** Counts the page's documents, so that an answer for one isn't applied to the next. */
  visit: number
}
type CaptureAsk = {
  origin: string
  types: Set<CaptureKind>
  /** The devices that each frame in the page asks for, by the frame's id. */
  frames: FrameKinds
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
export const withFrames = (one: FrameKinds, other: FrameKinds): FrameKinds =>
  new Map([...one, ...Array.from(other, ([frame, kinds]) => [frame, either(kinds, one.get(frame) ?? kinds)] as const)])
export const capturesAnything = (kinds: CaptureKinds): boolean => CAPTURE_KINDS.some((kind) => kinds[kind])

export const createCaptureState = (): PageCaptureState => ({
  ask: null,
  granted: '',
  grantedKinds: kindsOf([]),
  frames: new Map(),
  using: kindsOf([]),
  paused: false,
  isUnstoppable: false,
  refused: null,
  blocked: null,
  about: '',
  system: null,
  visit: 0,
})

export const usingOf = ({ frames, using }: PageCaptureState): CaptureKinds => Array.from(frames.values()).reduce(either, using)

/** The origin of an address. Each local file has one of its own. Empty for pages that can't be recognized later. */
export function captureOriginOf(address: string): string {
  const url = URL.parse(address)
  if (url?.protocol === 'file:') return url.pathname.length > 1 ? `file://${url.pathname}` : ''
  return url && url.origin !== 'null' ? url.origin : ''
}
