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

/** Does something with each of many, a few at a time, and answers what came of each, in their order. */
export async function fewAtOnce<Each, Answer>(
  all: Iterable<Each>,
  atOnce: number,
  task: (each: Each) => Promise<Answer>,
): Promise<Answer[]> {
  const answers: Answer[] = []
  const waiting = Array.from(all).entries()
  const lane = async () => {
    for (const [index, each] of waiting) answers[index] = await task(each)
  }
  await Promise.all(Array.from({ length: atOnce }, lane))
  return answers
}
