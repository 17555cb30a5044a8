import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'

const NOTHING: readonly FilledIn[] = []

/** What the person has filled in on a chat's cards. Undefined until it has been read. */
export function useFilledIn(chatId: ChatId): readonly FilledIn[] | undefined {
  const { data, isPending } = useQuery(liveOptions(rpcClient.workspace.asks.live.filledIn)({ input: { id: chatId } }))
  return isPending ? undefined : (data ?? NOTHING)
}

/** Keeps what the person fills in. While one change is on its way, the next ones wait and then go together. */
export function useKeepFilledIn(chatId: ChatId) {
  return useState(() => {
    const waiting = new Map<string, FilledIn>()
    let underWay: Promise<void> | undefined
    const keepAll = async () => {
      while (waiting.size) {
        const filled = Array.from(waiting.values())
        waiting.clear()
        await rpcClient.workspace.asks.fillIn.call({ id: chatId, filled }).catch(() => {
          // The card still shows it, and its next change tries again.
        })
      }
      underWay = undefined
    }
    return {
      fillIn: (filledIn: readonly FilledIn[]) => {
        for (const each of filledIn) waiting.set(each.question, each)
        underWay ??= keepAll()
      },
      /** Settles once everything is kept. */
      isKept: () => underWay ?? Promise.resolve(),
    }
  })[0]
}
