import { notePlatformApiAnswered, notePlatformApiFailed } from './reachability.ts'
import { forgetRefusedToken } from './session/forget-refused-token.ts'

/**
 * Used for every request to the platform. Each response shows whether the platform can be reached and whether the session is still valid.
 */
export const RPC_LINK = {
  async fetch(address: string, request: RequestInit = {}): Promise<Response> {
    let answer: Response
    try {
      answer = await fetch(address, request)
    } catch (error) {
      notePlatformApiFailed(error)
      throw error
    }
    notePlatformApiAnswered()
    if (answer.status === 401) forgetRefusedToken(new Headers(request.headers).get('authorization'))
    return answer
  },
}
