/** Runs `task` for each item, a few at a time. Returns the results in the items' order. */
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
