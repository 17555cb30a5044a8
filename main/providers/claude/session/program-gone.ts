import { UNREACHABLE_CODE } from '@tesselwick/ai-gateway/lib/provider-failure/unreachable-code.ts'
import { APICallError } from 'ai'

/** The error of a request for which there is no program. `why` is told to the person, who can try again. */
export const programGone = (why: string) =>
  new APICallError({
    message: why,
    url: 'claude-account://',
    requestBodyValues: undefined,
    statusCode: 502,
    isRetryable: false,
    responseBody: JSON.stringify({ error: { code: UNREACHABLE_CODE, message: why, why } }),
  })
