/** What a new chat says over its box. */
export function greetingAt(now: Date, name?: string): string {
  const hour = now.getHours()
  const part = hour < 5 || hour >= 18 ? 'evening' : hour < 12 ? 'morning' : 'afternoon'
  const [first] = name?.trim().split(/\s+/) ?? []
  return `Good ${part}${first ? `, ${first}` : ''}`
}
