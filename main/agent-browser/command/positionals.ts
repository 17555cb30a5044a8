import type { Operand } from './invocation.ts'

type OwnFlags = { bool?: readonly string[] | undefined; valued?: readonly string[] | undefined }

/** The operands that are neither flags nor flags' values. After `--`, every word is an operand. */
export function positionalsOf(operands: readonly Operand[], { bool = [], valued = [] }: OwnFlags): Operand[] {
  const found: Operand[] = []
  for (let at = 0; at < operands.length; at++) {
    const { value } = operands[at]
    if (value === '--') return [...found, ...operands.slice(at + 1)]
    if (valued.includes(value)) at++
    else if (!bool.includes(value) && !valued.some((flag) => value.startsWith(`${flag}=`))) found.push(operands[at])
  }
  return found
}
