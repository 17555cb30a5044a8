import { idCreatedAt } from '@tesselwick/workspace/lib/ids/mint.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { changesIn, placesOf, runningJournals } from './journal.ts'

/** When the agent's call began that was the last to write a file in a running turn, in milliseconds. What was saved since may be news to it. */
export async function writingSince(file: string): Promise<number | undefined> {
  let last: { call: string; time: number } | undefined
  for (const journal of runningJournals())
    for (const change of (await changesIn(journal)).changes)
      if ((placesOf(change).includes(file) || ('left' in change && change.left === file)) && change.time >= (last?.time ?? 0)) last = change
  return last && StoreId.PartSchema.safeParse(last.call).success ? idCreatedAt(last.call) : undefined
}
