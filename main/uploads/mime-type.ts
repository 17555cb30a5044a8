/*
 * Judges a file's media type by its extension alone, without opening the file.
 */
import path from 'node:path'
import { CODE_EXTENSION_MIME_TYPES, OWN_MIME_TYPES } from '@tesselwick/shared/file-extensions.ts'
import { mimes } from 'hono/utils/mime'

/** Returns a file's media type, judged by its name or path. */
export function getMimeType(name: string): string {
  const base = name.split(/[/\\]/).at(-1) ?? ''
  const extension = path.posix.extname(base).slice(1).toLowerCase()
  // Code extensions come first, because `.ts`, for one, is also a video format's.
  const known = CODE_EXTENSION_MIME_TYPES[extension] ?? OWN_MIME_TYPES.get(extension) ?? ownValue(mimes, extension)
  if (known) return known.split(';', 1)[0]
  return extension ? 'application/octet-stream' : 'text/plain'
}

/**
 * Skips inherited keys: for `x.constructor`, plain indexing would find a function.
 */
const ownValue = (types: Readonly<Record<string, string>>, extension: string) =>
  Object.hasOwn(types, extension) ? types[extension] : undefined
