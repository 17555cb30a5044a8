const tails = new Map<string, Promise<unknown>>()

/** Runs tasks with the same key one after the other, in the order of the calls. If one fails, the next ones still run. */
export function inTurn<Answer>(key: string, task: () => Promise<Answer>): Promise<Answer> {
  const turn = (tails.get(key) ?? Promise.resolve()).then(task)
  const tail = turn
    .catch(() => {})
    .then(() => {
      if (tails.get(key) === tail) tails.delete(key)
    })
  tails.set(key, tail)
  return turn
}
