import { isRecord } from '@tesselwick/shared/is-record.ts'
import { parse, printParseErrorCode, type ParseError } from 'jsonc-parser'
import { z } from 'zod'

/** Reads a manifest, or another JSON file of an extension, as the browser does: with a mark at its start and with comments. */
export function parseManifest(text: string): unknown {
  const errors: ParseError[] = []
  const value: unknown = parse(text.replace(/^\uFEFF/, ''), errors, { allowTrailingComma: false })
  const [first] = errors
  if (first) throw new Error(`The file is not JSON: ${printParseErrorCode(first.error)} at ${first.offset}`)
  return value
}

/**
 * The texts of a list. What else stands in it says nothing, but hides nothing either; a list that is none is refused, since nobody
 * could tell the person what the extension may reach.
 */
const texts = z.array(z.unknown()).transform((list) => list.filter((entry) => typeof entry === 'string'))

/** A permission with settings of its own is written as an object, with its name as the key. */
const permissions = z
  .array(z.unknown())
  .transform((list) => list.flatMap((entry) => (typeof entry === 'string' ? entry : isRecord(entry) ? Object.keys(entry) : [])))

/** What is read of an extension's manifest; its other fields are passed on. */
export const ManifestSchema = z.looseObject({
  name: z.string(),
  /** It names a folder, too. */
  version: z.string().regex(/^\d+(\.\d+){0,3}$/),
  manifest_version: z.number(),
  description: z.string().default(''),
  default_locale: z.string().optional(),
  /** From the size, in pixels, to a file of the extension. */
  icons: z.record(z.string(), z.string()).default({}),
  host_permissions: texts.default([]),
  content_scripts: z.array(z.looseObject({ matches: texts.default([]) })).default([]),
  permissions: permissions.default([]),
  optional_host_permissions: texts.default([]),
  optional_permissions: permissions.default([]),
})
export type Manifest = z.infer<typeof ManifestSchema>
