import { z } from 'zod'

/**
 * How windows change a store that the main process owns. A window sends batches of ops and shows them
 * at once over the newest snapshot; the store applies each batch, writes it through and tells every
 * window a snapshot whose `acks` say up to which batch of each window it got. Both sides apply ops by
 * the same function, so what a window shows does not change when its batch is acknowledged.
 */
export type OpBatch<Op> = {
  /** The sending window, by an id it makes anew at each load. */
  client: string
  /** Applied in order. */
  ops: Op[]
  /** 1 for the client's first batch, one more for each after it. */
  seq: number
}

/** For each client, the highest `seq` that the store has applied. */
export type Acks = Record<string, number>
export type Snapshot<Items> = Items & { acks: Acks }

/** The border check of a store: a batch that does not pass is refused whole. */
export function createBatchSchema<Op extends z.ZodType>(op: Op) {
  return z.object({ client: z.string().min(1), ops: z.array(op), seq: z.int().min(0) })
}

/** `acks` once a batch was applied. */
export function acknowledge(acks: Acks, { client, seq }: Pick<OpBatch<unknown>, 'client' | 'seq'>): Acks {
  return { ...acks, [client]: Math.max(acks[client] ?? 0, seq) }
}
