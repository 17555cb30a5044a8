import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { followStep } from './follow-step.ts'
import { PAGE_HOSTS } from './foundation.ts'

const [stylesHost, fontsHost] = PAGE_HOSTS

/**
 * Agents write these pages. Their scripts run in an opaque origin without network access, and can't reach the app. Everything that a page
 * loads must be part of it.
 */
const livePagePolicy = `sandbox allow-scripts; default-src 'none'; base-uri 'none'; form-action 'none'; script-src 'unsafe-inline';
  style-src 'unsafe-inline' https://${stylesHost}; font-src data: https://${fontsHost}; img-src data: blob:; media-src data: blob:`

/** Serves the document that draws a page while it is being written, following the steps of `src/shared/live-page.ts`. */
export const createLivePageHost = (): OriginHandler => {
  let frame: string | undefined
  return ({ method, path }) => {
    if (method !== 'GET' || path !== '') return { status: 404 }
    const headers = {
      'cache-control': 'no-store',
      'content-security-policy': livePagePolicy.replace(/\s+/g, ' '),
      'content-type': 'text/html; charset=utf-8',
      // Without these two headers the app's window shows no frame, because it is isolated from other sites.
      'cross-origin-embedder-policy': 'require-corp',
      'cross-origin-resource-policy': 'cross-origin',
    }
    return { headers, body: (frame ??= makeFrameDocument()) }
  }
}

/** Each new start replaces the document together with its listeners, so the listener for the steps has to be added again. */
const makeFrameDocument = () => `<!doctype html><html><head><meta charset="utf-8"><title>Page</title></head><body><script>{
const followStep = ${followStep.toString()}
const tell = (livePage) => parent.postMessage({ livePage }, '*')
const hurries = matchMedia('(prefers-reduced-motion: reduce)')
let shows = false
let way
let isWhole = false
const step = (now) => {
  const root = document.scrollingElement
  if (!root || !way) return (way = undefined)
  // A finished page is shown from its top.
  const target = isWhole ? 0 : root.scrollHeight - root.clientHeight
  const [place, speed] = hurries.matches ? [target, 0] : followStep(way.place, way.speed, target, now - way.at)
  const isThere = Math.abs(place - target) < 0.5
  // The page's own style may ask for smooth scrolling.
  root.scrollTo({ behavior: 'instant', top: isThere ? target : place })
  way = isThere ? undefined : { place, speed, at: now }
  if (isThere) setTimeout(() => way || tell('rest'), 100)
  else requestAnimationFrame(step)
}
const follow = (now) => {
  const root = document.scrollingElement
  if (!root) return
  if (!shows && document.body?.childNodes.length) {
    shows = true
    tell('shows')
  }
  if (way) return
  way = { place: root.scrollTop, speed: 0, at: now }
  step(now)
}
const take = ({ data, source }) => {
  if (source !== parent) return
  if (data.open) {
    shows = false
    way = undefined
    document.open()
    addEventListener('message', take)
    addEventListener('load', () => tell('loaded'))
  }
  for (const piece of data.pieces) document.write(piece)
  isWhole = data.close
  if (data.close) document.close()
  requestAnimationFrame(follow)
}
addEventListener('message', take)
tell('ready')
}</script></body></html>`
