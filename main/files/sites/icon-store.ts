import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { SVG_TYPE, type Icon } from './fetch-icon.ts'

// The folder of sites' icons: of each host a bitmap, and up to three SVGs, every one with a record beside it.

export type Theme = 'light' | 'dark'
/** Where an SVG comes from: a site's own pages, one for each theme that they were seen in, or what a host's bitmap was made from. */
export type SvgSlot = 'page-light' | 'page-dark' | 'proxy'
export type IconStore = { dir: string; now: () => number }

/** The size asked for, in pixels. */
export const PROXY_ICON_SIZE = 64

const HostRecordSchema = z.object({
  at: z.number(),
  /** False when nobody knows an icon of the site. */
  found: z.boolean(),
  /** Whether the SVG that the bitmap was made from has been looked for. */
  readForSvg: z.boolean(),
  size: z.number(),
  type: z.string(),
})
type HostRecord = z.infer<typeof HostRecordSchema>

const SvgRecordSchema = z.object({
  at: z.number(),
  /** Whether the site's front page names it. */
  isFrontPage: z.boolean().optional(),
  /** The measures taken so far. */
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

/** A host's bitmap, once its record says that there is one. */
export async function readBytes(host: string, { type }: HostRecord, store: IconStore): Promise<Icon | undefined> {
  const bytes = await readIfThere(bytesPath(host, store))
  return bytes && { bytes, type }
}

export async function keep(host: string, icon: Icon, store: IconStore, { readForSvg = true } = {}): Promise<Icon> {
  await writeWhole(bytesPath(host, store), icon.bytes)
  await writeStored(host, { found: true, readForSvg, type: icon.type }, store)
  return icon
}

/** An SVG with its record. One that was half written when the app ended has none. */
export async function readSvg(name: string, slot: SvgSlot, store: IconStore): Promise<KeptSvg | undefined> {
  const record = await readRecord(svgMetaPath(name, slot, store), SvgRecordSchema)
  const bytes = record && (await readIfThere(svgPath(name, slot, store)))
  return bytes && { bytes, record }
}

/** Only as a change of its slot (`changingSvg`). */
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

/** Only as a change of its slot. */
export async function forgetSvg(name: string, slot: SvgSlot, store: IconStore): Promise<void> {
  await rm(svgMetaPath(name, slot, store), { force: true })
  await rm(svgPath(name, slot, store), { force: true })
}

/** Writes a measure down, unless the SVG that it was taken of has been replaced. */
export const recordLegible = (name: string, slot: SvgSlot, measured: SvgRecord, legible: SvgRecord['legible'], store: IconStore) =>
  changingSvg(name, slot, store, async () => {
    const record = await readRecord(svgMetaPath(name, slot, store), SvgRecordSchema)
    if (record?.at !== measured.at || record.url !== measured.url) return
    await writeSvgRecord(name, slot, { ...record, legible: { ...record.legible, ...legible } }, store)
  })

/** Changes of one slot come one after the other. */
export const changingSvg = <Answer>(name: string, slot: SvgSlot, store: IconStore, change: () => Promise<Answer>): Promise<Answer> =>
  inTurn(`change ${svgPath(name, slot, store)}`, change)

export const svgIcon = ({ bytes }: KeptSvg): Icon => ({ bytes, type: SVG_TYPE })

async function readRecord<Schema extends z.ZodType>(file: string, schema: Schema): Promise<z.infer<Schema> | undefined> {
  const text = await readIfThere(file)
  try {
    return text && schema.parse(JSON.parse(text.toString()))
  } catch {
    // Damaged, or of another version: fetched anew.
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

/** An icon that a power loss damages is fetched again. */
const writeWhole = (file: string, content: string | Uint8Array) =>
  inTurn(file, async () => {
    await mkdir(path.dirname(file), { recursive: true })
    await replaceFile(file, content, { flush: false })
  })
