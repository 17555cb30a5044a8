import { z } from 'zod'

/** Folder names are also used as labels of host names, which have this limit. */
export const MAX_FOLDER_NAME_LENGTH = 63

const RULES: [breaks: (name: string) => boolean, message: string][] = [
  [(name) => name === '', "Folder name can't be empty"],
  [(name) => name.length > MAX_FOLDER_NAME_LENGTH, `Folder name must be ${MAX_FOLDER_NAME_LENGTH} characters or fewer`],
  [(name) => !/^[a-z0-9-]*$/.test(name), 'Folder name can only contain lowercase letters, numbers, and hyphens'],
]

/** A Zod refinement for folder names that are also used as labels of host names. */
export function validateSubdomainPart(name: string, context: z.core.$RefinementCtx<string>) {
  for (const [breaks, message] of RULES) {
    if (breaks(name)) context.addIssue({ code: 'custom', message, input: name, continue: false })
  }
}

/**
 * A chat's id, which is also the name of its folder: the day, a few words and a random suffix, joined by hyphens. It can't begin with a
 * hyphen, because programs would read it as an option, nor end with one.
 */
export const ChatIdSchema = z
  .string()
  .superRefine(validateSubdomainPart)
  .refine((name) => !name.startsWith('-') && !name.endsWith('-'), "Folder name can't begin or end with a hyphen")
  .brand('ChatId')
export type ChatId = z.infer<typeof ChatIdSchema>
