import { applyDraftOps, type Draft, type DraftBatch, type DraftOp } from '../../../../src/shared/drafts.ts'
import { haveSameWords } from '../../../draft-files/sent-words.ts'
import { afterOp, hasAllOf, takesAway, thingsOf, type DraftRecord } from '../draft-record.ts'
import type { DraftIntake } from './read-draft.ts'
import type { RefusedDrafts } from './refused-drafts.ts'
import type { DraftRemoval } from './remove-drafts.ts'
import type { DraftServices, Exclusively } from './services.ts'
import type { DraftWriter } from './write-drafts.ts'

/** A function is for ops that depend on what the drafts are when it is their turn. */
type GivenBatch = DraftBatch | ((drafts: readonly Draft[]) => DraftBatch | undefined)
type DraftClaim = Extract<DraftOp, { type: 'claim' }>

type Parts = Pick<DraftIntake, 'refresh'> &
  Pick<DraftRemoval, 'forget'> &
  Pick<DraftWriter, 'keepApart' | 'writeOrThrow'> & { exclusively: Exclusively; refused: Pick<RefusedDrafts, 'isInRefuge' | 'settle'> }

/** A disk that sleeps needs some seconds, for which a message can wait. */
const CLAIMS_WITHIN_MS = 15_000

/** Returns what carries out the changes that windows make to drafts. It resolves once these are in the files, or safe in the refuge. */
export function applyingBatches(services: DraftServices, parts: Parts): (given: GivenBatch) => Promise<void> {
  const { changes, disk, pasted, records } = services
  const { exclusively, forget, keepApart, refresh, refused, writeOrThrow } = parts
  const { put, recordOf, shown, tell, tellNews } = records

  async function apply(given: GivenBatch): Promise<void> {
    const waiting = await exclusively(async () => {
      const batch = typeof given === 'function' ? given(shown()) : given
      return batch ? applyNow(batch) : []
    })
    if (!waiting.length) return
    await disk.whenAnswered(CLAIMS_WITHIN_MS)
    await exclusively(async () => {
      const failures: unknown[] = []
      for (const { id } of waiting) {
        const claim = writeOrThrow(id).then(() => requirePasted(recordOf(id)))
        await claim.catch((error: unknown) => failures.push(error))
      }
      if (!failures.length) return tellNews()
      waiting.forEach(releaseUnwritten)
      tell()
      throw failures[0]
    })
  }

  /** Returns the claims that the disk hasn't answered yet. */
  async function applyNow(batch: DraftBatch): Promise<DraftClaim[]> {
    const ids = new Set(batch.ops.map(idOf))
    const seen = new Map(Array.from(ids, (id) => [id, recordOf(id).shown]))
    // What can't be read now is compared once the disk takes what is written.
    for (const id of ids) await refresh(id).catch(() => {})
    const ops: DraftOp[] = []
    for (const op of batch.ops) ops.push(...(await withoutLoss(op, seen)))
    const before = shown()
    const after = applyDraftOps(before, ops)
    const failures: { error: unknown; id?: string }[] = []
    const attempt = (work: Promise<unknown>, id?: string) => work.catch((error: unknown) => failures.push({ error, id }))
    const changed = Array.from(ids, (id) => [before, after].map((drafts) => drafts.find((draft) => draft.id === id))).filter(
      ([held, now]) => held !== now,
    )
    for (const [held, now] of changed) put({ ...recordOf((now ?? held)?.id ?? ''), shown: now, touchedIn: changes.next() })
    for (const op of ops) put(afterOp(recordOf(idOf(op)), op))
    for (const [held, now] of changed) {
      if (now) await attempt(writeOrThrow(now.id), now.id)
      else if (held) await attempt(forget(held))
    }
    const claims = ops.filter((op) => op.type === 'claim')
    for (const { id } of claims) await attempt(requirePasted(recordOf(id)))
    await refused.settle()
    records.noteBatch(batch)
    // A message may only be sent from a draft that this disk has.
    const unsafe = failures.filter(({ id }) => id === undefined || !refused.isInRefuge(id) || claims.some((claim) => claim.id === id))
    const isWaiting = disk.isHeldUp() && claims.length > 0
    // Nobody may rely on a claim that couldn't be written.
    if (unsafe.length && !isWaiting) claims.forEach(releaseUnwritten)
    tell()
    if (isWaiting) return claims
    // Tell the sender. The words stay in every window and are written with the next change.
    if (unsafe.length) throw unsafe[0].error
    return []
  }

  function releaseUnwritten({ id }: DraftClaim) {
    const record = recordOf(id)
    if (!record.shown || !(record.isUnwritten || isPastedWaiting(record))) return
    const release: DraftOp = { type: 'release', id }
    put({ ...afterOp(record, release), shown: applyDraftOps([record.shown], [release])[0] })
  }

  const isPastedWaiting = ({ onDisk }: DraftRecord) => onDisk !== undefined && pasted.waitingIn(onDisk.dir).length > 0
  /** A message can't take along what isn't on the disk. */
  async function requirePasted(record: DraftRecord) {
    if (isPastedWaiting(record) && !(await pasted.flush()) && isPastedWaiting(record))
      throw new Error(`ENOSPC: what was pasted into draft ${record.id} is still waiting for room`)
  }

  /** Changes an op so that it loses no words which arrived from another computer and which its sender didn't know. */
  async function withoutLoss(op: DraftOp, known: Map<string, Draft | undefined>): Promise<DraftOp[]> {
    const record = recordOf(idOf(op))
    const seen = known.get(record.id)
    const { claimed, shown: now } = record
    if (op.type === 'sent') {
      const sent = op.words === undefined ? claimed : { at: new Date(), words: op.words }
      const message = { things: seen && thingsOf(seen), ...(sent ?? { at: new Date(), words: seen?.words ?? '' }) }
      put({ ...record, sent: [...record.sent, message] })
      return !now || hasAllOf(now, message) ? [op] : [{ type: 'release', id: op.id }]
    }
    if (now?.elsewhere && seen && !seen.elsewhere) return keepWritten(op, { now, seen })
    if (!now || !takesAway(op, { now, seen })) return [op]
    if (op.type === 'remove') return []
    await keepApart(now)
    // The batch's next ops can't take these words away any more.
    known.set(record.id, now)
    return [op]
  }

  /** Another computer has just taken the reply into its box. What was written here at that moment becomes a draft of its own. */
  async function keepWritten(op: DraftOp, { now, seen }: { now: Draft; seen: Draft }): Promise<DraftOp[]> {
    if (op.type === 'remove') return []
    if (op.type !== 'update' || op.set.words === undefined || haveSameWords(op.set.words, now.words)) return [op]
    await keepApart({ ...seen, words: op.set.words, updatedAt: op.at ?? seen.updatedAt })
    return []
  }

  return apply
}

const idOf = (op: DraftOp) => (op.type === 'create' ? op.draft.id : op.id)
