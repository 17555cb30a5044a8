/*
 * Answers requests for the landing pages' stylesheet and icon from a table keyed by path, in which
 * each entry pairs a content type with a function that produces the text on demand. Failures are
 * reported and end as an empty 404.
 */
import { TESSELWICK_MARK_PATH } from '../../../src/shared/app-mark.ts'
import { captureServerException } from '../../base/capture-exception.ts'
import { LANDING_PATHS } from './landing-paths.ts'

type Asset = { type: string; load: () => Promise<string> | string }

const ASSETS: Readonly<Record<string, Asset>> = {
  [LANDING_PATHS.style]: { type: 'text/css; charset=utf-8', load: async () => (await import('./landing-style.ts')).LANDING_STYLE },
  [LANDING_PATHS.icon]: {
    type: 'image/svg+xml',
    load: () => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 72 72"><path fill="#1b6272" d="${TESSELWICK_MARK_PATH}"/></svg>`,
  },
}

/** One asset of the landing pages; without it they are plain, and still say what they have to. */
export async function serveAsset(path: string, assets = ASSETS): Promise<Response> {
  try {
    // For a path outside the table this destructures undefined, which throws into the catch below.
    const { load, type } = assets[path]
    return new Response(await load(), { headers: { 'content-type': type } })
  } catch (cause) {
    captureServerException(new Error('Failed to load asset', { cause }), { area: 'auth', data: { path } })
    return new Response(null, { status: 404 })
  }
}
