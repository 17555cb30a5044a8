import type { Result } from '@tesselwick/shared/result.ts'
import type { ApiAnswer, ApiRequest, ApiRequestError } from '../connections/perform-app-request.ts'
import { performAppRequest } from '../connections/perform-app-request.ts'
import { apiAccessToken } from './access-token.ts'

/**
 * One request to an API that the person signed in to. A token that is refused is renewed once. The answered token is the last one sent:
 * the caller takes it out of whatever the agent reads. Throws as `apiAccessToken` does.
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
