import { useEffect, useEffectEvent } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

/** Functions that open the model picker of each visible chat. */
const pickers = new Map<ChatId, () => void>()
/** A chat that is about to be shown, so that the person can choose its model. */
let awaited: ChatId | undefined

export function useModelChoice(chatId: ChatId, open: (() => void) | undefined): void {
  const isOffered = open !== undefined
  const latest = useEffectEvent(() => open?.())
  useEffect(() => {
    if (!isOffered) return undefined
    const choose = () => latest()
    pickers.set(chatId, choose)
    if (awaited === chatId) choose()
    awaited = undefined
    return () => {
      if (pickers.get(chatId) === choose) pickers.delete(chatId)
    }
  }, [chatId, isOffered])
}

/** Opens a chat's model picker. If the chat isn't visible, `show` has to bring it up. */
export function chooseModelOf(chatId: ChatId, show: () => void): void {
  const open = pickers.get(chatId)
  if (open) return open()
  awaited = chatId
  show()
}
