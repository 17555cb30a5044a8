import { isRecord } from '@tesselwick/shared/is-record.ts'
import { parse, printParseErrorCode, type ParseError } from 'jsonc-parser'
import { z } from 'zod'

/** Parses a manifest, or another JSON file of an extension, as the browser does: allowing a byte order mark and comments. */
export function parseManifest(text: string): unknown {
  const errors: ParseError[] = []
  const value: unknown = parse(text.replace(/^\uFEFF/, ''), errors, { allowTrailingComma: false })
  const [first] = errors
  if (first) throw new Error(`The file is not JSON: ${printParseErrorCode(first.error)} at ${first.offset}`)
  return value
}

/**
 * The strings in a list. Other entries have no effect and are ignored. A value that isn't a list is refused, because the person couldn't be
 * told what the extension may reach.
 */
const texts = z.array(z.unknown()).transform((list) => list.filter((entry) => typeof entry === 'string'))

/** A permission with settings is an object whose key is the permission's name. */
const permissions = z
  .array(z.unknown())
  .transform((list) => list.flatMap((entry) => (typeof entry === 'string' ? entry : isRecord(entry) ? Object.keys(entry) : [])))

/** The fields that are read from an extension's manifest. All others are passed on unchanged. */
export const ManifestSchema = z.looseObject({
  name: z.string(),
  /** Strict, since it also names a folder. */
  version: z.string().regex(/^\d+(\.\d+){0,3}$/),
  manifest_version: z.number(),
  description: z.string().default(''),
  default_locale: z.string().optional(),
  /** Files of the extension by size in pixels. */
  icons: z.record(z.string(), z.string()).default({}),
  host_permissions: texts.default([]),
  content_scripts: z.array(z.looseObject({ matches: texts.default([]) })).default([]),
  permissions: permissions.default([]),
  optional_host_permissions: texts.default([]),
  optional_permissions: permissions.default([]),
})
export type Manifest = z.infer<typeof ManifestSchema>
