/** How the panel fits itself to the video that it plays. */
export type VideoFit = {
  /** Width over height. */
  aspect: number
  /** The panel's height without the video's. */
  chrome: number
  hostPath: string
  /** The video's own. */
  width: number
}

export const LARGEST = { maxHeight: '52rem', maxWidth: '64rem' }
const NARROWEST = '26rem'

export function videoFitOf(panel: HTMLElement, video: EventTarget, hostPath: string): VideoFit | undefined {
  if (!(video instanceof HTMLVideoElement) || !video.videoWidth || !video.videoHeight) return undefined
  const aspect = video.videoWidth / video.videoHeight
  return { aspect, chrome: panel.offsetHeight - video.offsetHeight, hostPath, width: video.videoWidth }
}

/** The most room that the panel takes: no more than the video fills. */
export function roomFor({ aspect, chrome, width }: VideoFit): typeof LARGEST {
  const highest = `(${LARGEST.maxHeight} - ${chrome}px) * ${aspect}`
  const maxWidth = `max(${NARROWEST}, min(${LARGEST.maxWidth}, ${width}px, ${highest}))`
  return { maxWidth, maxHeight: `calc(${maxWidth} / ${aspect} + ${chrome}px)` }
}
