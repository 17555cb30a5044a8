/** What greets the person over an empty page, by the hour where they are and their first name. */
export function greetingAt(now: Date, name = ''): string {
  const hour = now.getHours()
  const part = hour < 12 ? 'morning' : hour < 18 ? 'afternoon' : 'evening'
  const [first] = name.trim().split(/\s+/)
  return `Good ${part}${first ? `, ${first}` : ''}`
}
