import type { OriginAnswer } from '@tesselwick/desktop/types/origin.ts'

/**
 * The pictures that the app keeps of files. The host of computer files passes on every address with a `storyboard` or a `thumbnail`, after
 * checking that the app may show the file. An error here becomes a 404: the file has no picture.
 */
export type FilePreviews = {
  thumbnail(asked: AskedPreview): OriginAnswer | Promise<OriginAnswer>
  storyboard(asked: AskedPreview): OriginAnswer | Promise<OriginAnswer>
}

type AskedPreview = {
  /** The file itself, with aliases followed. */
  hostPath: string
  /** As written by `getComputerThumbnailUrl` and `getStoryboardUrl`. */
  query: URLSearchParams
  /** Aborts when the window stops waiting. */
  signal: AbortSignal
}

export const noPreviews: FilePreviews = { storyboard: () => ({ status: 404 }), thumbnail: () => ({ status: 404 }) }
