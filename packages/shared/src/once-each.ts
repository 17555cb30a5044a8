/**
 * Calls `find` at most once for each path or other text. It never forgets an answer, so use it for one piece of work or for a few texts.
 */
export function onceEach<Answer>(find: (of: string) => Answer): (of: string) => Answer {
  const found = new Map<string, Answer>()
  return (of) => {
    const known = found.get(of) ?? find(of)
    found.set(of, known)
    return known
  }
}
