import { changeJsonBody } from './json-body.ts'

/** If a server rejects the field that requests the reply's usage, sends the request again without it. */
export function withoutUsageWhereRefused(send: typeof fetch = fetch): typeof fetch {
  return async (input, init) => {
    const response = await send(input, init)
    if (response.status !== 400 && response.status !== 422) return response
    const refusal = await response.text()
    if (!refusal.includes('stream_options')) return new Response(refusal, response)
    return send(
      input,
      changeJsonBody(init, (body) => {
        delete body.stream_options
        return true
      }),
    )
  }
}
