import type { MiddlewareHandler } from 'hono'
import { isInternalKey } from './internal-key.ts'

/** Lets only this process's own model clients through; each kind of client sends its key in another header. */
export function createAuthMiddleware(): MiddlewareHandler {
  return async (context, next) => {
    const [bearer = ''] = /(?<=^Bearer ).*/.exec(context.req.header('Authorization') ?? '') ?? []
    const given = [bearer, context.req.header('X-API-Key'), context.req.header('x-goog-api-key')]
    if (!given.some(isInternalKey)) return context.json({ error: 'Missing or invalid internal API key' }, 401)
    return next()
  }
}

const LOOPBACK_HOST = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/

/** Turns web pages away that reach for the loopback interface, under its own name or one that leads there. */
export function createLoopbackGuard(): MiddlewareHandler {
  return async (context, next) => {
    const isPage = context.req.header('Origin') !== undefined
    if (isPage || !LOOPBACK_HOST.test(context.req.header('Host') ?? '')) return context.json({ error: 'Not for web pages' }, 403)
    return next()
  }
}
