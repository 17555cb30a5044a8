import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { MacosRefused, ToolRefusal } from '../refusals.ts'
import type { ToolContext } from './define-tool.ts'

/** The helper's exit code if macOS refuses access to the data. */
const REFUSED_BY_MACOS = 2

/** The date formats that the helper accepts, for use in tool descriptions. */
export const DATE_WORDS = 'today, tomorrow, yesterday, 2026-10-06, or 2026-10-06T14:30 in local time (a Z or an offset also works)'

export const Text = z.string().min(1)
export const Limit = z.int().positive().optional().describe('At most this many, the first ones.')
export const Account = Text.optional().describe('The account the calendar or list is in, when two accounts share its name.')

/** A calendar or a list of reminders. */
export const CalendarSchema = z.object({
  account: z.string(),
  name: z.string(),
  /** Whether new events or reminders can be added to it. */
  writable: z.boolean(),
})

export function helperFlags(values: Readonly<Record<string, string | number | boolean | undefined>>): string[] {
  return Object.entries(values).flatMap(([name, value]) => {
    if (value === undefined || value === false) return []
    if (value === true) return [`--${name}`]
    const text = String(value)
    if (text.startsWith('--')) throw new ToolRefusal(`${name} can't start with "--".`)
    return [`--${name}`, text]
  })
}

/** Runs a command of the helper and returns its parsed answer. */
export async function runHelper<Answer>(
  { app, backend, signal }: ToolContext,
  words: readonly string[],
  schema: z.ZodType<Answer>,
): Promise<Answer> {
  if (!backend.helper) throw new ToolRefusal(`this build has no way into ${app.name}. Tell the person what you couldn't do.`)
  const { code, stderr, stdout } = await backend.helper(words, signal)
  const said = stderr.trim()
  if (code === REFUSED_BY_MACOS) throw new MacosRefused('denied', said || `macOS keeps Tesselwick out of ${app.name}.`)
  if (code !== 0) throw new ToolRefusal(said || `${app.name} failed without saying why.`)
  const answer = schema.safeParse(jsonOf(stdout))
  if (answer.success) return answer.data
  throw new ToolRefusal(`${app.name}'s answer can't be read. If you asked for a change, see whether it was made before you try again.`)
}
