/** Waits for work that a page or the browser has a part in, but not for ever: either may hang. Its failure counts as its end. */
export async function settledWithin(milliseconds: number, work: Promise<unknown>): Promise<void> {
  const { promise: deadline, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, milliseconds)
  await Promise.race([
    work.then(
      () => {},
      () => {},
    ),
    deadline,
  ])
  clearTimeout(timer)
}
