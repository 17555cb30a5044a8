import type { MiddlewareHandler } from 'hono'
import { isInternalKey } from './internal-key.ts'

/** Accepts only requests from this process's own model clients. Each kind of client sends its key in a different header. */
export function createAuthMiddleware(): MiddlewareHandler {
  return async (context, next) => {
    const [bearer = ''] = /(?<=^Bearer ).*/.exec(context.req.header('Authorization') ?? '') ?? []
    const given = [bearer, context.req.header('X-API-Key'), context.req.header('x-goog-api-key')]
    if (!given.some(isInternalKey)) return context.json({ error: 'Missing or invalid internal API key' }, 401)
    return next()
  }
}

const LOOPBACK_HOST = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/

/** Refuses web pages that try to reach the loopback interface, whether by its own name or by another that resolves to it. */
export function createLoopbackGuard(): MiddlewareHandler {
  return async (context, next) => {
    const isPage = context.req.header('Origin') !== undefined
    if (isPage || !LOOPBACK_HOST.test(context.req.header('Host') ?? '')) return context.json({ error: 'Not for web pages' }, 403)
    return next()
  }
}
