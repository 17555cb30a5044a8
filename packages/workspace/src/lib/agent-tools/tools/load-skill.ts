import { z } from 'zod'

export const LoadSkillInputSchema = z.object({
  name: z.string().describe('The name of the skill, exactly as the list of skills shows it.'),
})

export const LoadSkillOutputSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('success'),
    /** The skill's id; `skillName` is what it is called. */
    name: z.string(),
    skillName: z.string(),
    /** What it is for, as the person reads it. The app's own guides have none. */
    description: z.string().optional(),
    /** `workspace` skills are the person's to edit; nothing is installed for `external` ones. */
    origin: z.enum(['workspace', 'in-repo', 'tesselwick', 'external']),
    content: z.string(),
    contentTruncated: z.boolean(),
    /** Relative to the skill's folder. */
    files: z.array(z.string()),
    truncated: z.boolean(),
    /** Where its scripts run from: on this computer, and as the shell spells it. */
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
