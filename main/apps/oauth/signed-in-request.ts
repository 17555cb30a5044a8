import type { Result } from '@tesselwick/shared/result.ts'
import type { ApiAnswer, ApiRequest, ApiRequestError } from '../connections/perform-app-request.ts'
import { performAppRequest } from '../connections/perform-app-request.ts'
import { apiAccessToken } from './access-token.ts'

/**
 * Sends one request to an API that the person signed in to. A refused token is refreshed once. Also returns the last token that was sent,
 * so that the caller can remove it from what the agent reads. Throws the same errors as `apiAccessToken`.
 */
export async function performSignedInRequest(
  slug: string,
  request: Omit<ApiRequest, 'credential'>,
): Promise<{ result: Result<ApiAnswer, ApiRequestError>; accessToken: string }> {
  const { manifest, signal } = request
  const app = { slug, manifest, ...(signal && { signal }) }
  const first = await apiAccessToken(app)
  const result = await performAppRequest({ ...request, credential: first })
  if (!result.ok || result.value.status !== 401) return { result, accessToken: first }
  const accessToken = await apiAccessToken({ ...app, refused: first })
  return { result: await performAppRequest({ ...request, credential: accessToken }), accessToken }
}
