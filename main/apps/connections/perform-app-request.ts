import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { AppManifestOf, AppTestRequest } from '../../../src/shared/apps/manifest.ts'
import { checkAppUrl } from '../../files/sites/check-app-url.ts'
import { isRead, redirected, redirectOf, type Sent } from '../../files/sites/redirected.ts'
import { applyAuth } from './credentials.ts'
import { metClosedSocket } from './kept-sockets.ts'
import { redactCredential } from './redaction.ts'
import { buildAppUrl, readBodyCapped, readFileBody } from './request-url.ts'

export type ApiRequest = {
  manifest: AppManifestOf<'api'>
  /** Relative to the app's address. */
  path: string
  method?: AppTestRequest['method']
  params?: Readonly<Record<string, string>>
  /** A string is sent as it is, any other value as JSON. */
  body?: unknown
  /** The key or token. Without it, the request is sent without a credential. */
  credential?: string | undefined
  /** Whether an answer of this type is wanted as a file. */
  isFile?: ((contentType: string) => boolean) | undefined
  signal?: AbortSignal | undefined
}

/** The API's answer, whatever its status. It may contain the credential, in any form. */
export type ApiAnswer = {
  status: number
  /** Empty if the response has none. */
  contentType: string
  bodyText: string
  truncated: boolean
  /** The whole body, if it was wanted as a file and isn't too large. */
  file?: Uint8Array
  /** The redirect's target, if the redirect wasn't followed. */
  location?: string
}

export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly reason: 'connect' | 'invalid-path'
  constructor(reason: ApiRequestError['reason'], message: string, cause?: unknown) {
    super(message, { cause })
    this.reason = reason
  }
}

const MAX_REDIRECTS = 10

/**
 * Sends one request to an API app. The credential goes only to the app's own origin. Anything that the API keeps elsewhere, such as a file
 * to download, is fetched without it.
 */
export async function performAppRequest(request: ApiRequest): Promise<Result<ApiAnswer, ApiRequestError>> {
  const { body, credential, isFile, manifest, method = 'GET', params, path, signal } = request
  const built = buildAppUrl(manifest.url, path, params)
  if (!built.ok) return fail(new ApiRequestError(built.error.reason, built.error.message))
  const refusal = checkAppUrl(built.value)
  if (refusal) return fail(new ApiRequestError('connect', refusal))
  const redact = (text: string) => redactCredential(text, credential, manifest.auth)
  try {
    const headers = new Headers({ accept: 'application/json, */*;q=0.5', 'user-agent': 'Tesselwick' })
    applyAuth(manifest.auth, credential, headers, built.value)
    const content = method === 'GET' || method === 'HEAD' ? undefined : contentOf(body)
    if (content) headers.set('content-type', content.type)
    const response = await follow(
      { url: built.value, method, headers, ...(content && { body: content.text }) },
      { signal, holdsCredential: (location) => redact(location) !== location },
    )
    const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    const contentType = response.headers.get('content-type') ?? ''
    return ok({
      status: response.status,
      contentType,
      ...(await (response.ok && isFile?.(contentType) ? readFileBody(response) : readBodyCapped(response))),
      ...(location !== null && { location }),
    })
  } catch (error) {
    const { cause, message } = error instanceof Error ? error : new Error(String(error))
    // If a request never arrived, the message of `fetch` says only that it failed. For an invalid header, it contains the header's value.
    const why = cause instanceof Error && cause.message ? cause.message : message
    return fail(new ApiRequestError('connect', `Could not reach ${built.value.origin}: ${redact(why)}`, error))
  }
}

/** An agent that writes a body like this means it as a form, for a service that doesn't take JSON. */
const FORM = /^[\w.~%+*[\]-]+=[^\s{}<>"]*$/

function contentOf(body: unknown): { text: string; type: string } | undefined {
  if (body === undefined) return undefined
  if (typeof body !== 'string') return { text: JSON.stringify(body), type: 'application/json' }
  return { text: body, type: FORM.test(body) ? 'application/x-www-form-urlencoded' : isJson(body) ? 'application/json' : 'text/plain' }
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

type FollowServices = { signal: AbortSignal | undefined; holdsCredential: (location: string) => boolean }

/** Follows redirects as a browser does, but sends nothing of the request to another origin. Returns any redirect that it doesn't follow. */
async function follow(first: Sent, { holdsCredential, signal }: FollowServices): Promise<Response> {
  let sent = first
  for (let followed = 0; ; followed++) {
    const { url, ...init } = sent
    const send = () => fetch(url, { ...init, redirect: 'manual', ...(signal && { signal }) })
    const response = await send().catch((error: unknown) => {
      if (isRead(init.method) && metClosedSocket(error)) return send()
      throw error
    })
    const target = redirectOf(response, url)
    if (!target || followed === MAX_REDIRECTS || checkAppUrl(target, first.url)) return response
    const next = redirected(sent, response.status, target)
    if (target.origin !== first.url.origin) {
      if (next.body !== undefined || !isRead(next.method) || holdsCredential(target.href)) return response
      next.headers = new Headers({ accept: '*/*', 'user-agent': 'Tesselwick' })
    }
    await response.body?.cancel()
    sent = next
  }
}
