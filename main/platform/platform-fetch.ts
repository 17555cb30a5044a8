import { notePlatformApiAnswered, notePlatformApiFailed } from './reachability.ts'
import { forgetRefusedToken } from './session/forget-refused-token.ts'

/** How every request reaches the platform: whether it answers, and whether it still knows the session, is learned from each of them. */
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
