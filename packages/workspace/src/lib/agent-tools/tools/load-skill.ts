import { z } from 'zod'

export const LoadSkillInputSchema = z.object({
  name: z.string().describe('The name of the skill, exactly as the list of skills shows it.'),
})

export const LoadSkillOutputSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('success'),
    /** The skill's id. `skillName` is its display name. */
    name: z.string(),
    skillName: z.string(),
    /** The description that the person sees. The app's own guides have none. */
    description: z.string().optional(),
    /** `workspace`: a skill that the person can edit. `external`: a skill whose dependencies aren't installed. */
    origin: z.enum(['workspace', 'in-repo', 'tesselwick', 'external']),
    content: z.string(),
    contentTruncated: z.boolean(),
    /** Relative to the skill's folder. */
    files: z.array(z.string()),
    truncated: z.boolean(),
    /** The folder on this computer from which its scripts run, as the agent's shell writes it. */
    skillDir: z.string(),
    skillFolder: z.string().optional(),
    installResults: z
      .array(
        z.discriminatedUnion('state', [
          z.object({ runtime: z.enum(['node', 'python']), state: z.literal('success') }),
          z.object({ runtime: z.enum(['node', 'python']), state: z.literal('skipped') }),
          z.looseObject({ runtime: z.enum(['node', 'python']), state: z.literal('failure') }),
        ]),
      )
      .optional(),
  }),
  z.object({
    state: z.literal('not-found'),
    name: z.string(),
    suggestions: z.array(z.string()),
    available: z.array(z.looseObject({ name: z.string(), description: z.string().optional() })),
  }),
])
