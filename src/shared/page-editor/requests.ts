/**
 * Turns messages to another side into promises. Each request waits in a shared map under its
 * number until an answer, the time limit, a failed `send` or the end of the channel takes it out.
 * Whichever comes first settles it, and the others then find no entry.
 */
export type RequestMessage = { type: 'request'; id: number; request: unknown }
type AnswerMessage = { id: number; result?: unknown; error?: string }

type Waiting = { resolve: (result: unknown) => void; reject: (error: Error) => void; timer: ReturnType<typeof setTimeout> }
type RequestOptions = {
  /** Sends a message to the other side. May throw. */
  send: (message: RequestMessage) => void
  timeoutMs: number
}

/** The requesting side of a channel. Requests are numbered, and answers may arrive in any order. */
export function createRequests({ send, timeoutMs }: RequestOptions) {
  const waiting = new Map<number, Waiting>()
  let last = 0
  function takeOut(id: number): Waiting | undefined {
    const question = waiting.get(id)
    waiting.delete(id)
    clearTimeout(question?.timer)
    return question
  }
  return {
    request(request: unknown): Promise<unknown> {
      const id = ++last
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => takeOut(id)?.reject(new Error(`No answer within ${timeoutMs / 1000}s`)), timeoutMs)
        // Stored before `send` runs, so that an exception from it, or an answer that arrives
        // during the call, finds the entry.
        waiting.set(id, { resolve, reject, timer })
        try {
          send({ type: 'request', id, request })
        } catch (error) {
          takeOut(id)?.reject(error instanceof Error ? error : new Error(String(error)))
        }
      })
    },
    settle({ error, id, result }: AnswerMessage): void {
      const question = takeOut(id)
      // An empty error text still rejects, while an answer with neither field resolves with
      // undefined.
      if (error === undefined) question?.resolve(result)
      else question?.reject(new Error(error))
    },
    /** The other side is gone. */
    abandon(reason: string): void {
      for (const id of Array.from(waiting.keys())) takeOut(id)?.reject(new Error(reason))
    },
  }
}
