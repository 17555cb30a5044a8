import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import type { StagedAsk } from './staged-asks.ts'

/** What a message carries of them, in their order; nothing for none. How the agent reaches each file is added where its rules are known. */
export function asksPart(asks: readonly StagedAsk[]): DataParts['asks'] | undefined {
  if (!asks.length) return undefined
  return {
    asks: asks.map(({ context, excerpt, instruction, path, target }) => ({
      file: { name: nameOf(path), path },
      target,
      instruction: instruction.trim(),
      ...(excerpt && { excerpt }),
      ...(context && { context }),
    })),
  }
}
