/*
 * Ties each tool name to the zod schemas for its input and output and derives the static types
 * from those same schemas, so the two can't drift apart. The `satisfies` clause demands an entry
 * for each value of `TOOL_NAMES` and refuses others, yet keeps the exact schema type of each
 * entry, which the inferred types need. A new tool therefore takes both a name and a pair of
 * schemas before the code compiles.
 */
import { z } from 'zod'
import { AskPermissionInputSchema, AskPermissionOutputSchema } from './ask-permission.ts'
import { BashInputSchema, BashOutputSchema } from './bash.ts'
import { ChooseInputSchema, ChooseOutputSchema } from './choose.ts'
import { ConnectAppInputSchema, ConnectAppOutputSchema } from './connect-app.ts'
import {
  EditFileInputSchema,
  EditFileOutputSchema,
  ReadFileInputSchema,
  ReadFileOutputSchema,
  WriteFileInputSchema,
  WriteFileOutputSchema,
} from './files.ts'
import { GenerateImageInputSchema, GenerateImageOutputSchema } from './generate-image.ts'
import type { ToolLabels } from './labels.ts'
import { LoadSkillInputSchema, LoadSkillOutputSchema } from './load-skill.ts'
import { OfferFeedbackInputSchema, OfferFeedbackOutputSchema } from './offer-feedback.ts'
import { WebFetchInputSchema, WebFetchOutputSchema, WebSearchInputSchema, WebSearchOutputSchema } from './web.ts'

/** Maps each tool to the name by which the model calls it. A stored call is a part of type `tool-<name>`. */
export const TOOL_NAMES = {
  askPermission: 'ask_permission',
  bash: 'bash',
  choose: 'choose',
  connectApp: 'connect_app',
  editFile: 'edit_file',
  generateImage: 'generate_image',
  loadSkill: 'load_skill',
  offerFeedback: 'offer_feedback',
  readFile: 'read_file',
  unavailable: 'unavailable',
  webFetch: 'web_fetch',
  webSearch: 'web_search',
  writeFile: 'write_file',
} as const
/**
 * The union of the values, not the keys: `'ask_permission'` belongs to it, `'askPermission'`
 * doesn't. Without `as const` above it would widen to `string`, and `TOOL_SCHEMAS` would no longer
 * be checked for completeness.
 */
export type ToolName = (typeof TOOL_NAMES)[keyof typeof TOOL_NAMES]

/** The input and output of each tool. The labels that every call has are left out. */
export const TOOL_SCHEMAS = {
  ask_permission: { input: AskPermissionInputSchema, output: AskPermissionOutputSchema },
  bash: { input: BashInputSchema, output: BashOutputSchema },
  choose: { input: ChooseInputSchema, output: ChooseOutputSchema },
  connect_app: { input: ConnectAppInputSchema, output: ConnectAppOutputSchema },
  edit_file: { input: EditFileInputSchema, output: EditFileOutputSchema },
  generate_image: { input: GenerateImageInputSchema, output: GenerateImageOutputSchema },
  load_skill: { input: LoadSkillInputSchema, output: LoadSkillOutputSchema },
  offer_feedback: { input: OfferFeedbackInputSchema, output: OfferFeedbackOutputSchema },
  read_file: { input: ReadFileInputSchema, output: ReadFileOutputSchema },
  /** The placeholder for calls to tools that this build doesn't have. */
  unavailable: { input: z.looseObject({}), output: z.unknown() },
  web_fetch: { input: WebFetchInputSchema, output: WebFetchOutputSchema },
  web_search: { input: WebSearchInputSchema, output: WebSearchOutputSchema },
  write_file: { input: WriteFileInputSchema, output: WriteFileOutputSchema },
} satisfies Record<ToolName, { input: z.ZodObject; output: z.ZodType }>

/**
 * `ToolInput<'web_search'>` is `ToolLabels & { query: string }`. The labels are added only in the
 * type, so parsing with the schema doesn't check them.
 */
export type ToolInput<Name extends ToolName> = ToolLabels & z.infer<(typeof TOOL_SCHEMAS)[Name]['input']>
/**
 * `ToolOutput<'web_fetch'>` is a union told apart by `state`, so `text` can be read only after a
 * check for `'success'`. For `unavailable` it is `unknown`.
 */
export type ToolOutput<Name extends ToolName> = z.infer<(typeof TOOL_SCHEMAS)[Name]['output']>
