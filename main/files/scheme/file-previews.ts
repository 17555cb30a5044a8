import type { OriginAnswer } from '@tesselwick/desktop/types/origin.ts'

/**
 * The pictures that the app keeps of files. The host of computer files hands every address with a `storyboard` or a `thumbnail` over
 * to them, once it has found that the app may show the file. What they fail with becomes 404: the file has no picture.
 */
export type FilePreviews = {
  thumbnail(asked: AskedPreview): OriginAnswer | Promise<OriginAnswer>
  storyboard(asked: AskedPreview): OriginAnswer | Promise<OriginAnswer>
}

type AskedPreview = {
  /** The file itself, aliases followed. */
  hostPath: string
  /** As `getComputerThumbnailUrl` and `getStoryboardUrl` write it. */
  query: URLSearchParams
  /** Aborts when the window no longer waits. */
  signal: AbortSignal
}

export const noPreviews: FilePreviews = { storyboard: () => ({ status: 404 }), thumbnail: () => ({ status: 404 }) }
