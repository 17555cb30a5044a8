/** The answer, or what `onTimeout` says when it does not come within the time: an error fails, anything else answers. */
export async function withinTimeout<Value>(answer: Promise<Value>, milliseconds: number, onTimeout: () => Value | Error): Promise<Value> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<Value | Error>((resolve) => {
    timer = setTimeout(() => resolve(onTimeout()), milliseconds).unref()
  })
  try {
    const settled = await Promise.race([answer, late])
    if (settled instanceof Error) throw settled
    return settled
  } finally {
    clearTimeout(timer)
  }
}
