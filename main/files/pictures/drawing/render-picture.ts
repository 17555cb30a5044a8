import type { Drawing } from '@tesselwick/desktop/types/drawing.ts'
import type { Disk } from '../../disk/disk.ts'
import type { ViewRule } from '../../view-rule.ts'

export type PictureTheme = 'light' | 'dark'

export type RenderedPicture = {
  /** A PNG. */
  image: Uint8Array
  width: number
  height: number
  /** False for a page that was still loading: worth showing, not worth keeping. */
  complete: boolean
}

export type PictureServices = {
  /** The desktop's drawing windows; nothing while there is no desktop. */
  drawing: () => Drawing | undefined
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
}

/**
 * Draws a file of a rendered kind, `PICTURE_HEIGHT` tall. Rejects when the file is of no such kind, cannot be read or was not drawn in
 * time. Several may be asked for at once: they wait for their turn.
 */
export async function renderPicture(hostPath: string, _theme: PictureTheme, _services: PictureServices): Promise<RenderedPicture> {
  throw new Error(`${hostPath} is not a kind drawn here`)
}
