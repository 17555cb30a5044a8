import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import type { Layout } from '../../contracts.ts'
import type { CoreUtilityRoute } from '../../launch/outside-sandbox/core-utilities.ts'
import type { ResolveShellPath } from '../../launch/outside-sandbox/operand-file.ts'
import { hostPathIn } from '../../paths/layout.ts'
import { pathRefusal, unsandboxedOperandRefusal } from '../../paths/refusals.ts'
import { shellPath } from '../../paths/spelling.ts'

/** `at` is the position in the arguments. The message goes with the path there. */
type OperandRefusal = { at: number; message: string }

type HeldCall = {
  route: CoreUtilityRoute
  args: readonly string[]
  layout: Layout
  resolvePath: ResolveShellPath
}

/**
 * Why a program may not use what its arguments name. Doesn't parse options: everything that isn't one may be a path. Words that don't exist
 * on the disk are allowed.
 */
export function operandRefusals({ args, layout, resolvePath, route }: HeldCall): OperandRefusal[] {
  if (route.opensNothing) return []
  const written = route.writes?.(args) ?? []
  const end = args.indexOf('--')
  return [...args, ...written].flatMap((text, at) => {
    const isWritten = written.includes(text)
    const isOperand = isWritten || (end >= 0 && at > end) || !text.startsWith('-')
    if (!isOperand || text === '' || text === '-') return []
    const refusal = refusalOf(layout, resolvePath(shellPath(text)), isWritten ? 'write' : 'read')
    return refusal ? [{ at, message: `${route.name}: ${text}: Permission denied\n${refusal}` }] : []
  })
}

/** Also judges where a path leads, because not every system has a sandbox that stops the program from following links. */
const refusalOf = (layout: Layout, place: string, op: 'read' | 'write') =>
  op === 'write' || isThere(hostPathIn(layout, place)) ? unsandboxedOperandRefusal(layout, place, op) : pathRefusal(layout, place, op)
