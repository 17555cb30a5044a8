/** Finds something out of each path, or other text, at most once. It forgets nothing: for one piece of work, or a few texts. */
export function onceEach<Answer>(find: (of: string) => Answer): (of: string) => Answer {
  const found = new Map<string, Answer>()
  return (of) => {
    const known = found.get(of) ?? find(of)
    found.set(of, known)
    return known
  }
}
