import { randomBytes } from 'node:crypto'
import type { Server } from 'node:http'
import { serve, type HttpBindings } from '@hono/node-server'
import { Hono, type Context } from 'hono'
import { captureServerException } from '../../base/capture-exception.ts'
import { listenWithPortFallback } from '../../base/listen-with-port-fallback.ts'
import { platformServices } from '../services.ts'
import {
  AUTH_CALLBACK_PATHS,
  type AuthCallback,
  authCallbacks,
  getAuthServerPort,
  type LandingPage,
  setAuthServerPort,
} from '../sign-in/callbacks.ts'
import { renderIndex, renderOutcome } from './landing-page.ts'
import { LANDING_PATHS } from './landing-paths.ts'
import { TESSELWICK_MARK_PATH } from '../../../src/shared/app-mark.ts'

const DEFAULT_AUTH_SERVER_PORT = 17_380
/** How many landing pages can still be reloaded. */
const LANDED_KEPT = 20

let server: Server | undefined

/**
 * Listens on this computer for browsers that return from a sign-in. Returns the port, or undefined if none is free. Sign-ins that need it
 * then fail with a message of their own.
 */
export async function start({ attempts, basePort = DEFAULT_AUTH_SERVER_PORT }: { attempts?: number; basePort?: number } = {}) {
  const listening = getAuthServerPort()
  if (listening !== null) return listening
  const app = createCallbackApp()
  const listen = (port: number) => serve({ fetch: app.fetch, hostname: '127.0.0.1', port, overrideGlobalObjects: false }) as Server
  try {
    const bound = await listenWithPortFallback({ attempts, basePort, listen })
    server = bound.server.unref()
    server.on('error', (cause) => captureServerException(new Error('Auth callback server error', { cause }), { area: 'auth' }))
    setAuthServerPort(bound.port)
    return bound.port
  } catch (cause) {
    captureServerException(new Error('Failed to start the auth callback server', { cause }), { area: 'auth' })
    return undefined
  }
}

export function stop() {
  setAuthServerPort(null)
  server?.close()
  server?.closeAllConnections()
  server = undefined
}

type Env = { Bindings: HttpBindings }

const HEADERS = {
  'cache-control': 'no-store',
  // The address contains what the browser brought, which no other site may learn.
  'referrer-policy': 'no-referrer',
  'content-security-policy':
    "default-src 'none'; style-src 'self'; img-src 'self' data:; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  'x-content-type-options': 'nosniff',
  'cross-origin-opener-policy': 'same-origin',
  'cross-origin-resource-policy': 'same-origin',
}

function createCallbackApp(): Hono<Env> {
  const app = new Hono<Env>()
  app.use(async (context, next) => {
    await next()
    for (const [name, value] of Object.entries(HEADERS)) context.res.headers.set(name, value)
  })
  app.use((context, next) => (isForUs(context) ? next() : Promise.resolve(context.body(null, 403))))

  for (const path of [LANDING_PATHS.style, LANDING_PATHS.icon]) app.get(path, () => serveAsset(path))
  const page = (context: Context, shown: LandingPage, status: 200 | 400 | 500 = 200) => context.html(renderOutcome(shown), status)

  // The address with which a browser returns must not stay in its history, where agents may read it. So it is redirected to a page with an
  // address of its own.
  const landed = new Map<string, { shown: LandingPage; status: 200 | 400 | 500 }>()
  const land = (context: Context, shown: LandingPage, status: 200 | 400 | 500 = 200) => {
    const id = randomBytes(16).toString('hex')
    landed.set(id, { shown, status })
    for (const oldest of Array.from(landed.keys()).slice(0, -LANDED_KEPT)) landed.delete(oldest)
    return context.redirect(`${LANDING_PATHS.landed}?${new URLSearchParams({ page: id })}`, 303)
  }
  app.get(LANDING_PATHS.landed, (context) => {
    if (!isVisit(context)) return context.body(null, 403)
    const { shown, status } = landed.get(context.req.query('page') ?? '') ?? { shown: { kind: 'expired' }, status: 400 }
    return page(context, shown, status)
  })

  for (const [callback, path] of Object.entries(AUTH_CALLBACK_PATHS) as [AuthCallback, string][]) {
    app.get(path, async (context) => {
      if (!isVisit(context)) return context.body(null, 403)
      try {
        const ended = authCallbacks[callback]()(Object.fromEntries(new URL(context.req.url).searchParams))
        return ended ? land(context, await ended) : land(context, { kind: 'expired' }, 400)
      } catch (cause) {
        // Shown to the person, so that the same event can be found in the log.
        const reference = randomBytes(4).toString('hex')
        captureServerException(new Error('A sign-in failed', { cause }), { area: 'auth', data: { callback, reference } })
        return land(context, { kind: 'failed', reference }, 500)
      }
    })
  }
  app.get(LANDING_PATHS.open, (context) => {
    if (!isVisit(context) || !isClicked(context)) return context.body(null, 403)
    platformServices().comeForward()
    return page(context, { kind: 'opened' })
  })
  app.get(LANDING_PATHS.preview, (context) => {
    if (platformServices().isPackaged) return context.notFound()
    const shown = PREVIEWED_PAGES[context.req.query('page') ?? '']
    const address = (label: string) => `${LANDING_PATHS.preview}?${new URLSearchParams({ page: label })}`
    if (shown) return page(context, shown)
    return context.html(renderIndex(Object.keys(PREVIEWED_PAGES).map((label) => ({ label, address: address(label) }))))
  })
  app.notFound((context) => context.body(null, 404))
  return app
}

/**
 * Accept only these host names. Another name could be made to point to this computer, and a stranger's page would then share this server's
 * origin.
 */
function isForUs(context: Context<Env>) {
  const port = context.env.incoming.socket.localPort
  const host = context.req.header('host')
  const isOwnName = host === `127.0.0.1:${port}` || host === `localhost:${port}`
  return isOwnName && context.req.method === 'GET' && context.req.header('origin') === undefined
}

/**
 * Whether the person opened the page, as opposed to another page that fetches or embeds it. Browsers that don't send these headers are
 * trusted.
 */
const isVisit = (context: Context) => ['document', undefined].includes(context.req.header('sec-fetch-dest'))
/** Requires a click, so that no page can bring the app to the front by itself. */
const isClicked = (context: Context) => context.req.header('sec-fetch-mode') === undefined || context.req.header('sec-fetch-user') === '?1'

type Asset = { type: string; load: () => Promise<string> | string }

const ASSETS: Readonly<Record<string, Asset>> = {
  [LANDING_PATHS.style]: { type: 'text/css; charset=utf-8', load: async () => (await import('./landing-style.ts')).LANDING_STYLE },
  [LANDING_PATHS.icon]: {
    type: 'image/svg+xml',
    load: () => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 72 72"><path fill="#1b6272" d="${TESSELWICK_MARK_PATH}"/></svg>`,
  },
}

/** Serves a file of the landing pages. Without it, they look plain but still work. */
async function serveAsset(path: string, assets = ASSETS): Promise<Response> {
  try {
    const { load, type } = assets[path]
    return new Response(await load(), { headers: { 'content-type': type } })
  } catch (cause) {
    captureServerException(new Error('Failed to load asset', { cause }), { area: 'auth', data: { path } })
    return new Response(null, { status: 404 })
  }
}

const service = { name: 'Calendar' }
const email = 'robin@example.com'

/** All states of the landing pages, by their names in the preview. */
const PREVIEWED_PAGES: Readonly<Record<string, LandingPage | undefined>> = {
  'Signed in': { kind: 'signed-in', email, service: { name: 'Google' } },
  'Signed in, no email': { kind: 'signed-in', service: { name: 'Google' } },
  Connected: { kind: 'connected', email, service },
  'Sign-in declined': { kind: 'declined', service: { name: 'Google' }, signIn: true },
  'Connection declined': { kind: 'declined', service },
  Opened: { kind: 'opened' },
  Expired: { kind: 'expired' },
  'Sign-up refused': { kind: 'sign-up-refused' },
  'Sign-in failed': { kind: 'failed', reference: '1f4a09c2' },
  'Connection failed': { kind: 'failed', connecting: service.name, reference: '1f4a09c2' },
}
