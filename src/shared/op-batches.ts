import { z } from 'zod'

/**
 * How windows change a store that the main process owns. A window sends batches of ops, and shows them at once on top of the latest
 * snapshot. The store applies each batch, writes it to disk and sends every window a snapshot, whose `acks` contain the last applied batch
 * of each window. Both sides apply ops with the same function, so a window's content doesn't change when its batch is acknowledged.
 */
export type OpBatch<Op> = {
  /** The id of the sending window, which is new after each load. */
  client: string
  /** Applied in order. */
  ops: Op[]
  /** 1 for the client's first batch, then increasing by one. */
  seq: number
}

/** The highest `seq` of each client that the store has applied. */
export type Acks = Record<string, number>
export type Snapshot<Items> = Items & { acks: Acks }

/** Checks the batches that a store receives. An invalid batch is refused as a whole. */
export function createBatchSchema<Op extends z.ZodType>(op: Op) {
  return z.object({ client: z.string().min(1), ops: z.array(op), seq: z.int().min(0) })
}

/** Returns `acks` after a batch has been applied. */
export function acknowledge(acks: Acks, { client, seq }: Pick<OpBatch<unknown>, 'client' | 'seq'>): Acks {
  return { ...acks, [client]: Math.max(acks[client] ?? 0, seq) }
}
