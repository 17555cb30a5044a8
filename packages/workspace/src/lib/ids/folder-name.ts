import { z } from 'zod'

/** The length limit of one label of a host name. */
export const MAX_FOLDER_NAME_LENGTH = 63

const RULES: [breaks: (name: string) => boolean, message: string][] = [
  [(name) => name === '', "Folder name can't be empty"],
  [(name) => name.length > MAX_FOLDER_NAME_LENGTH, `Folder name must be ${MAX_FOLDER_NAME_LENGTH} characters or fewer`],
  [(name) => !/^[a-z0-9-]*$/.test(name), 'Folder name can only contain lowercase letters, numbers, and hyphens'],
]

/** A refinement for the names of folders that must also serve as one label of a host name. */
export function validateSubdomainPart(name: string, context: z.core.$RefinementCtx<string>) {
  for (const [breaks, message] of RULES) {
    if (breaks(name)) context.addIssue({ code: 'custom', message, input: name, continue: false })
  }
}

/**
 * A chat's id, which is also the name of its folder: the day, a few words and a random suffix joined
 * by hyphens. A hyphen at either end is refused, so that no program reads the name as an option.
 */
export const ChatIdSchema = z
  .string()
  .superRefine(validateSubdomainPart)
  .refine((name) => !name.startsWith('-') && !name.endsWith('-'), "Folder name can't begin or end with a hyphen")
  .brand('ChatId')
export type ChatId = z.infer<typeof ChatIdSchema>
