import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { mkdir, readFile, rm } from '../../base/files/own-data.ts'
import { SVG_TYPE, type Icon } from './fetch-icon.ts'

// The folder of sites' icons. For each host it holds a bitmap and up to three SVGs, each with a record beside it.

export type Theme = 'light' | 'dark'
/** Where an SVG comes from: the site's own pages, in a light or dark theme, or the source of the host's bitmap. */
export type SvgSlot = 'page-light' | 'page-dark' | 'proxy'
export type IconStore = { dir: string; now: () => number }

/** The size asked for, in pixels. */
export const PROXY_ICON_SIZE = 64

const HostRecordSchema = z.object({
  at: z.number(),
  /** False if no icon of the site is known. */
  found: z.boolean(),
  /** Whether the SVG behind the bitmap has been looked for. */
  readForSvg: z.boolean(),
  size: z.number(),
  type: z.string(),
})
type HostRecord = z.infer<typeof HostRecordSchema>

const SvgRecordSchema = z.object({
  at: z.number(),
  /** Whether it was named by the site's front page. */
  isFrontPage: z.boolean().optional(),
  /** In which themes the icon is legible, as far as that has been measured. */
  legible: z.partialRecord(z.enum(['light', 'dark']), z.boolean()),
  url: z.string(),
})
type SvgRecord = z.infer<typeof SvgRecordSchema>
export type KeptSvg = { bytes: Uint8Array; record: SvgRecord }

const bytesPath = (host: string, { dir }: IconStore) => path.join(dir, `bitmap_${host}`)
const recordPath = (host: string, { dir }: IconStore) => path.join(dir, `bitmap_${host}.json`)
export const svgPath = (name: string, slot: SvgSlot, { dir }: IconStore): string => path.join(dir, `${slot}_${name}.svg`)
const svgMetaPath = (name: string, slot: SvgSlot, { dir }: IconStore) => path.join(dir, `${slot}_${name}.json`)

export const readStored = (host: string, store: IconStore): Promise<HostRecord | undefined> =>
  readRecord(recordPath(host, store), HostRecordSchema)

export async function writeStored(
  host: string,
  { found, readForSvg = true, type = '' }: Partial<HostRecord> & { found: boolean },
  store: IconStore,
): Promise<void> {
  const record: HostRecord = { at: store.now(), found, readForSvg, size: PROXY_ICON_SIZE, type }
  await writeWhole(recordPath(host, store), JSON.stringify(record))
}

/** A host's bitmap. Its record must say that there is one. */
export async function readBytes(host: string, { type }: HostRecord, store: IconStore): Promise<Icon | undefined> {
  const bytes = await readIfThere(bytesPath(host, store))
  return bytes && { bytes, type }
}

export async function keep(host: string, icon: Icon, store: IconStore, { readForSvg = true } = {}): Promise<Icon> {
  await writeWhole(bytesPath(host, store), icon.bytes)
  await writeStored(host, { found: true, readForSvg, type: icon.type }, store)
  return icon
}

/** An SVG with its record. If the app ended while writing it, there is no record. */
export async function readSvg(name: string, slot: SvgSlot, store: IconStore): Promise<KeptSvg | undefined> {
  const record = await readRecord(svgMetaPath(name, slot, store), SvgRecordSchema)
  const bytes = record && (await readIfThere(svgPath(name, slot, store)))
  return bytes && { bytes, record }
}

/** Call it only within `changingSvg`. */
export async function keepSvg(
  name: string,
  slot: SvgSlot,
  bytes: Uint8Array,
  named: Pick<SvgRecord, 'isFrontPage' | 'url'>,
  store: IconStore,
): Promise<void> {
  await rm(svgMetaPath(name, slot, store), { force: true })
  await writeWhole(svgPath(name, slot, store), bytes)
  await writeSvgRecord(name, slot, { at: store.now(), legible: {}, ...named }, store)
}

const writeSvgRecord = (name: string, slot: SvgSlot, record: SvgRecord, store: IconStore) =>
  writeWhole(svgMetaPath(name, slot, store), JSON.stringify(record))

/** Call it only within `changingSvg`. */
export async function forgetSvg(name: string, slot: SvgSlot, store: IconStore): Promise<void> {
  await rm(svgMetaPath(name, slot, store), { force: true })
  await rm(svgPath(name, slot, store), { force: true })
}

/** Records whether an SVG is legible, unless the SVG has been replaced since it was measured. */
export const recordLegible = (name: string, slot: SvgSlot, measured: SvgRecord, legible: SvgRecord['legible'], store: IconStore) =>
  changingSvg(name, slot, store, async () => {
    const record = await readRecord(svgMetaPath(name, slot, store), SvgRecordSchema)
    if (record?.at !== measured.at || record.url !== measured.url) return
    await writeSvgRecord(name, slot, { ...record, legible: { ...record.legible, ...legible } }, store)
  })

/** Runs changes of one slot one after the other. */
export const changingSvg = <Answer>(name: string, slot: SvgSlot, store: IconStore, change: () => Promise<Answer>): Promise<Answer> =>
  inTurn(`change ${svgPath(name, slot, store)}`, change)

export const svgIcon = ({ bytes }: KeptSvg): Icon => ({ bytes, type: SVG_TYPE })

async function readRecord<Schema extends z.ZodType>(file: string, schema: Schema): Promise<z.infer<Schema> | undefined> {
  const text = await readIfThere(file)
  try {
    return text && schema.parse(JSON.parse(text.toString()))
  } catch {
    // The record is damaged or from another version. Fetch the icon again.
    return undefined
  }
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
  try {
    return await readFile(file)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Not flushed to disk: an icon damaged by a power loss is fetched again. */
const writeWhole = (file: string, content: string | Uint8Array) =>
  inTurn(file, async () => {
    await mkdir(path.dirname(file), { recursive: true })
    await replaceOwnFile(file, content, { flush: false })
  })
