const tails = new Map<string, Promise<unknown>>()

/** Runs tasks of one key one at a time, in the order in which they were asked for; a failure holds up none behind it. */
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
