/** Whether a match is far larger than the text that was asked for. Replacing it would destroy text that the model never saw. */
export function isDisproportionateMatch(search: string, oldString: string): boolean {
  if (search === oldString) return false
  const asked = linesIn(oldString)
  if (linesIn(search) >= Math.max(asked + 3, asked * 2)) return true
  const length = oldString.trim().length
  return asked > 1 && search.trim().length > Math.max(length + 500, length * 4)
}

const linesIn = (text: string) => text.split('\n').length
