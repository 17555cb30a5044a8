import { createHash } from 'node:crypto'
import type { Drawing, DrawingWindow } from '@tesselwick/desktop/types/drawing.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { SVG_TYPE } from './fetch-icon.ts'
import type { Theme } from './icon-store.ts'

export type LegibilityServices = {
  /** The windows used for drawing; undefined while there is no desktop. */
  drawing: () => Drawing | undefined
  /** The theme that the app shows, if the person chose one. SVGs aren't measured for other themes. */
  shownTheme: () => Theme | undefined
}

/** How long an icon waits for its measurement, and how long that may take. */
const MEASURE_TIMEOUT_MS = 10_000
/** The background of icons in each theme. */
const GROUNDS = { light: [254, 252, 251], dark: [29, 26, 24] } satisfies Record<Theme, number[]>
/** An icon with a smaller visible share looks broken. */
const MIN_DISTINCT_SHARE = 0.15
const SIDE = 64

const PAGE = '<!doctype html><meta name="color-scheme" content="light dark"><title>Icon</title>'

/**
 * Returns the share of an icon's pixels that stand out from the background, from 0 to 1. Compares colors by the channel that differs most:
 * yellow on white is as bright as its background, but still plain to see.
 */
const MEASURE = `async (address, ground) => {
  const MIN_DRAWN = 32, MIN_APART = 48
  const icon = new Image()
  icon.src = address
  await icon.decode()
  const canvas = new OffscreenCanvas(${SIDE}, ${SIDE})
  const context = canvas.getContext('2d', { willReadFrequently: true })
  context.drawImage(icon, 0, 0, ${SIDE}, ${SIDE})
  const { data } = context.getImageData(0, 0, ${SIDE}, ${SIDE})
  let drawn = 0
  let distinct = 0
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3]
    if (alpha < MIN_DRAWN) continue
    drawn++
    const apart = Math.max(...ground.map((channel, index) => Math.abs(data[at + index] - channel)))
    if ((apart * alpha) / 255 >= MIN_APART) distinct++
  }
  return drawn && distinct / drawn
}`

/** Draws an SVG to find out whether it is legible on a theme's background. */
export function createSvgLegibility({ drawing, shownTheme }: LegibilityServices) {
  /** SVGs that took too long, by theme and content. They aren't tried again until the app restarts. */
  const tooSlow = new Set<string>()

  /** Undefined if it can't be measured now. */
  return async function isSvgLegible(svg: Uint8Array, theme: Theme): Promise<boolean | undefined> {
    const windows = drawing()
    const key = `${theme} ${createHash('sha256').update(svg).digest('hex')}`
    if (!windows || (shownTheme() ?? theme) !== theme || tooSlow.has(key)) return undefined
    const askedAt = performance.now()
    const measured = windows.withWindow(async (window) => {
      const isLate = performance.now() - askedAt >= MEASURE_TIMEOUT_MS
      if (isLate || !(await openPage(window, theme))) return undefined
      const share = await window.run(measureOf(svg, theme), MEASURE_TIMEOUT_MS).catch((error: unknown) => {
        tooSlow.add(key)
        throw error
      })
      return typeof share === 'number' && share >= MIN_DISTINCT_SHARE
    })
    // Other drawings may occupy all windows for longer than that.
    return withinTimeout(measured, MEASURE_TIMEOUT_MS)
  }
}

const openPage = (window: DrawingWindow, theme: Theme): Promise<boolean> =>
  window.load({
    path: '/icon.html',
    // The icon is passed with the script. The page can load nothing else.
    read: async (path) => (path === '/icon.html' ? { type: 'text/html', body: Buffer.from(PAGE) } : undefined),
    hasScripts: false,
    width: SIDE,
    height: SIDE,
    theme,
    withinMs: MEASURE_TIMEOUT_MS,
  })

/** An error in the page counts as an icon that can't be seen. */
const measureOf = (svg: Uint8Array, theme: Theme): string => {
  const address = `data:${SVG_TYPE};base64,${Buffer.from(svg).toString('base64')}`
  return `(${MEASURE})(${JSON.stringify(address)}, ${JSON.stringify(GROUNDS[theme])}).catch(() => 0)`
}
