/*
 * Reads how far a plan's limits are used up. A short session answers, the schema checks the
 * answer, and the limits become one flat list: the 5-hour window, the weekly one, then those for
 * single model families. An answer of another shape rejects.
 */
import type { UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { z } from 'zod'
import { inShortSession } from './short-session.ts'

const WindowSchema = z.object({ utilization: z.number().nullish(), resets_at: z.string().nullish() }).nullish()
const UsageSchema = z.object({
  rate_limits: z
    .object({
      five_hour: WindowSchema,
      seven_day: WindowSchema,
      model_scoped: z.array(z.object({ display_name: z.string() }).and(WindowSchema.unwrap().unwrap())).nullish(),
    })
    .nullish(),
})

/** With `family`, such as "Opus", the window only applies to those models, and the plan's others can still be used. */
export type ClaudeUsageWindow = UsageWindow & { family?: string }

export async function fetchClaudeAccountUsage(configDir: string, executablePath: string): Promise<ClaudeUsageWindow[]> {
  const answer = await inShortSession('usage', { configDir, executablePath }, (session) => session.usage())
  const limits = UsageSchema.parse(answer).rate_limits
  const scoped = limits?.model_scoped ?? []
  // A display name of "Opus" gives the label "Opus weekly" and the family "Opus". The first two
  // windows have no family.
  const windows: { label: string; window: z.infer<typeof WindowSchema>; family?: string }[] = [
    { label: '5-hour', window: limits?.five_hour },
    { label: 'Weekly', window: limits?.seven_day },
    ...scoped.map((window) => ({ label: `${window.display_name} weekly`, window, family: window.display_name })),
  ]
  return windows.flatMap(({ family, label, window }) => {
    const used = window?.utilization
    // A use of 0 is kept. Windows that are missing or have no number are dropped, so an answer
    // without limits gives an empty list.
    if (typeof used !== 'number') return []
    return [{ label, used, ...(window?.resets_at && { resetsAt: window.resets_at }), ...(family && { family }) }]
  })
}
