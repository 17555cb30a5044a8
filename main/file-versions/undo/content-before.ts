import { existsSync } from 'node:fs'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { rememberedHash, statHash } from '../keep-version.ts'
import { isAsLeft, type Left, type Was } from '../noted-versions.ts'
import { statsOf } from '../../shell/changes/originals.ts'
import { pathNow, type Step } from './picture.ts'
import type { Stays } from './stays-words.ts'
import { withoutPart } from './without-part.ts'

/** What a file gets back: `bytes` if others' words stay in it. `isPart`: so does some of what the reply did, where others have written since. */
export type Content = { was: Was; bytes?: Uint8Array; isPart?: boolean }

type Held = Pick<Was, 'changed' | 'id'> & { size: number; written: number; at: string; bytes?: Uint8Array }

/**
 * What a file held before a reply, without what later replies have done there. Where others have written in it, what the reply did is taken out of
 * the text, except for the lines in which they have written. If it is no text, it stays, or gets back what they had last left there.
 */
export async function contentBefore(
  { isFollowed, reply, row, thing }: Step,
  read: (file: string) => Promise<Uint8Array>,
): Promise<Content | Stays | undefined> {
  const { stats } = thing
  const place = pathNow(thing)
  // What the person has moved to another disk is another file there.
  let held: Held | undefined = stats && { ...statsOf(stats), ...(isFollowed && { id: undefined }), at: place }
  const bytesOf = async ({ at, bytes }: Held) => bytes ?? (at === place ? read(at) : readWhole(at)).catch(() => undefined)
  const parts = thing.steps
    .filter((step) => step.reply >= reply && (step.row.was?.size !== undefined || step.row === row))
    .flatMap((step) => [
      { isOwn: step.row === row, left: step.row.left, was: step.row.was },
      ...(step.row.before ?? []).map((each) => ({ isOwn: false, ...each })),
    ])
  /** Set from the first part of the reply itself on. */
  let content: Content | undefined
  let isPart = false
  for (const { isOwn, left, was } of parts) {
    const isLeft = !held || !left || (await isHeld(held, left))
    if (!was || was.size === undefined) return isLeft ? undefined : 'changed'
    const copy = was.copy !== undefined && existsSync(was.copy) ? was.copy : undefined
    const rest = copy === undefined || isLeft ? undefined : await withoutTurn({ left, was }, held && (await bytesOf(held)))
    if (copy === undefined || !(isLeft || rest)) {
      isPart = true
      if (content) break
      // What the reply removed comes back as others had left it.
      return row.isRemoved ? undefined : copy === undefined ? 'no copy' : 'changed'
    }
    isPart ||= rest?.isWhole === false
    held = rest
      ? { size: rest.bytes.length, written: 0, at: place, bytes: rest.bytes }
      : { ...was, size: was.size, written: was.written ?? 0, at: copy }
    if (isOwn || content) content = { was, ...(held.bytes && { bytes: held.bytes }) }
  }
  if (!content?.bytes) return content && { ...content, ...(isPart && { isPart }) }
  // The person may have taken their words out again.
  const found = parts.at(-1)?.was?.copy
  if (isPart && found !== undefined && existsSync(found) && isSame(await readWhole(found), content.bytes)) isPart = false
  const now = stats && (await read(place).catch(() => undefined))
  if (now && isSame(now, content.bytes) && !(isPart && row.isRemoved)) return isPart ? 'changed' : undefined
  return { ...content, ...(isPart && { isPart }) }
}

const isSame = (one: Uint8Array, other: Uint8Array) => Buffer.from(one).equals(other)

async function isHeld({ at, bytes, changed, id, size, written }: Held, left: Left): Promise<boolean> {
  if (bytes || (left.size !== undefined && left.size !== size)) return false
  if (left.changed === undefined ? isAsLeft(left, { size, written }) : left.changed === changed) return true
  // It may only have another name. And some programs keep the time of what they save.
  if (left.hash !== undefined) return left.hash === statHash({ size, mtimeMs: written }) || left.hash === (await rememberedHash(at))
  // What wasn't read is known by its times. Most programs save by a new file.
  if (left.changed === undefined || !isSameTime(left.written, written)) return false
  return id === undefined || isSameTime(bornAt(left.id), bornAt(id))
}

/** Some disks forget a part of a time once they are disconnected. */
const isSameTime = (noted = 0, now = 0) => noted - now >= 0 && noted - now < 2000
const bornAt = (id = '') => Number(id.split('@')[1] ?? 0) / 1_000_000

async function withoutTurn({ left, was }: { left?: Left | undefined; was: Was }, now: Uint8Array | undefined) {
  if (!now || left?.copy === undefined || was.copy === undefined || !existsSync(left.copy)) return undefined
  return withoutPart({ found: await readWhole(was.copy), left: await readWhole(left.copy), now })
}
