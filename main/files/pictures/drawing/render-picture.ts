import type { Drawing, DrawingWindow } from '@tesselwick/desktop/types/drawing.ts'
import { PAGE_ASPECT } from '../../../../src/shared/app-files.ts'
import { renderedKindOf } from '../../../../src/shared/rendered-kinds.ts'
import { holdPage, type LocalPageServices } from '../../local-pages.ts'
import { filesOfPage, readStart, urlPathOf } from './page-files.ts'
import { documentPolicy } from './sheet.ts'

export type PictureTheme = 'light' | 'dark'

type RenderedPicture = {
  /** A PNG. */
  image: Uint8Array
  width: number
  height: number
  /** False if the page was still loading. Such a picture can be shown but not kept. */
  complete: boolean
}

export type PictureServices = LocalPageServices & {
  /** The windows used for drawing; undefined while there is no desktop. */
  drawing: () => Drawing | undefined
}

/** The height of every page and document, and the longer side of an SVG. */
const PICTURE_HEIGHT = 1024
/** A larger SVG is a map or a plan that takes too long to draw. */
const PICTURE_BYTES_MAX = 8 * 1024 * 1024

const pageShaped = (height: number) => ({ width: Math.round(height * PAGE_ASPECT), height })
/** A width that suits most pages. */
const PAGE_VIEWPORT = pageShaped(1280)
/** Narrower, so that text stays recognizable in a small picture. */
const DOCUMENT_VIEWPORT = pageShaped(820)

const LOAD_TIMEOUT_MS = 8000
const SETTLE_TIMEOUT_MS = 2000
/** Many pages draw their content only after loading. */
const SETTLE_MS = 250
const CAPTURE_TIMEOUT_MS = 8000

const TWO_FRAMES = 'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve())))'
/** Waits for fonts and visible images, and skips entrance animations to their end. */
const SETTLE_SCRIPT = `(async () => {
  await document.fonts.ready
  const inSight = Array.from(document.images).filter((image) => !image.complete && image.getBoundingClientRect().top < innerHeight)
  await Promise.allSettled(inSight.map((image) => image.decode()))
  for (const animation of document.getAnimations()) if (Number.isFinite(animation.effect?.getComputedTiming().endTime)) animation.finish()
  await ${TWO_FRAMES}
})()`

/**
 * Draws a file, `PICTURE_HEIGHT` tall. Rejects if the app can't draw this kind of file, if it can't be read, or if drawing takes too long.
 * Callers may ask for several at once; they are drawn in turn.
 */
export async function renderPicture(hostPath: string, theme: PictureTheme, services: PictureServices): Promise<RenderedPicture> {
  const kind = renderedKindOf(hostPath)
  if (!kind) throw new Error(`${hostPath} is not a kind drawn here`)
  const drawing = services.drawing()
  if (!drawing) throw new Error('Nothing can be drawn before the desktop has started')
  return drawing.withWindow(async (window) => {
    if (kind === 'picture') return drawPicture(window, hostPath, theme, services)
    const isPage = kind === 'page'
    using page = isPage ? await holdPage(hostPath, services) : undefined
    const viewport = isPage ? PAGE_VIEWPORT : DOCUMENT_VIEWPORT
    // Loaded only when needed: Markdown and code highlighting would slow down the app's start.
    const source = isPage
      ? { path: urlPathOf(hostPath), read: filesOfPage(hostPath, page, services), hasScripts: true }
      : onlyDocument(await (await import('./document-of.ts')).documentOf(hostPath, kind, theme, services))
    const complete = await window.load({ ...source, ...viewport, theme, withinMs: LOAD_TIMEOUT_MS })
    if (complete) {
      await window.run(SETTLE_SCRIPT, SETTLE_TIMEOUT_MS).catch(() => {}) // Draw the page as it is now.
      if (isPage) await new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
    }
    const scale = PICTURE_HEIGHT / viewport.height
    const image = await window.picture({ ...viewport, scale, withinMs: CAPTURE_TIMEOUT_MS })
    return { image, width: Math.round(viewport.width * scale), height: PICTURE_HEIGHT, complete }
  })
}

/** Draws an SVG in its own shape. It is loaded as an image, so it runs no scripts and loads nothing. */
async function drawPicture(
  window: DrawingWindow,
  hostPath: string,
  theme: PictureTheme,
  services: PictureServices,
): Promise<RenderedPicture> {
  const { bytes, cut } = await readStart(hostPath, PICTURE_BYTES_MAX, services)
  if (cut) throw new Error(`${hostPath} is too large to draw here`)
  const html = `<!doctype html><html><head><meta charset="utf-8">${documentPolicy}
<style>html,body{margin:0;overflow:hidden}img{display:block;width:100vw;height:100vh;object-fit:contain;object-position:0 0}</style></head>
<body><img src="data:image/svg+xml;base64,${Buffer.from(bytes).toString('base64')}"></body></html>`
  const square = { width: PICTURE_HEIGHT, height: PICTURE_HEIGHT }
  await window.load({ ...onlyDocument(html), ...square, theme, withinMs: LOAD_TIMEOUT_MS })
  const shape = (await window.run(SHAPE_SCRIPT, LOAD_TIMEOUT_MS)) as [width: number, height: number]
  const scale = PICTURE_HEIGHT / Math.max(...shape)
  const [width, height] = shape.map((side) => Math.max(1, Math.round(side * scale)))
  const image = await window.picture({ width, height, scale: 1, withinMs: CAPTURE_TIMEOUT_MS })
  return { image, width, height, complete: true }
}

/** Returns the picture's own width and height, or a square if it has none. Browsers report 300 by 150 for such a picture. */
const SHAPE_SCRIPT = `(async () => {
  const picture = document.images[0]
  await picture.decode()
  const { naturalWidth, naturalHeight } = picture
  picture.style.cssText = 'width: 900px; height: auto'
  const hasShape = naturalWidth > 0 && naturalHeight > 0 && (picture.offsetHeight !== 150 || naturalWidth === 6 * naturalHeight)
  picture.style.cssText = ''
  await ${TWO_FRAMES}
  return hasShape ? [naturalWidth, naturalHeight] : [1, 1]
})()`

const onlyDocument = (html: string) => ({
  path: '/',
  read: async (path: string) => (path === '/' ? { type: 'text/html', body: Buffer.from(html) } : undefined),
  hasScripts: false,
})
