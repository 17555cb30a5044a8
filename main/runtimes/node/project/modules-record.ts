import { lstatSync, statSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { parse } from 'yaml'
import { z } from 'zod'

const list = z.array(z.unknown()).transform((values) => values.filter((value) => typeof value === 'string'))
const texts = list.catch([])
const optional = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

const ModulesSchema = z.object({
  ignoredBuilds: texts,
  pendingBuilds: texts,
  storeDir: optional(z.string()),
  nodeLinker: optional(z.string()),
  hoistPattern: optional(list),
  publicHoistPattern: optional(list),
  virtualStoreDir: optional(z.string()),
  virtualStoreDirMaxLength: optional(z.number()),
})
export type ModulesRecord = z.infer<typeof ModulesSchema>

const recordIn = (project: string) => path.join(project, 'node_modules', '.modules.yaml')

/** pnpm's record of a project's modules. */
export const modulesRecord = (project: string): ModulesRecord =>
  ModulesSchema.safeParse(wholeRecord(project)).data ?? { ignoredBuilds: [], pendingBuilds: [] }

/** Writes into the record from which store the modules come, and leaves everything else in it as it is. */
export function writeStoreDir(project: string, storeDir: string): void {
  const record = wholeRecord(project)
  if (!isRecord(record)) return
  const file = recordIn(project)
  replaceOwnFileSync(file, JSON.stringify({ ...record, storeDir }, null, 2), { mode: statSync(file).mode & 0o777 })
}

function wholeRecord(project: string): unknown {
  const file = recordIn(project)
  try {
    if (!lstatSync(file).isFile()) return undefined
    const text = readWholeNow(file).toString()
    // Only early versions of pnpm wrote YAML, which takes much longer to read.
    return jsonOf(text) ?? (parse(text, { maxAliasCount: 0 }) as unknown)
  } catch {
    // Nothing is installed, or pnpm itself will report what is wrong.
    return undefined
  }
}
