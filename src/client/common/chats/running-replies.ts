import { useEffect, useEffectEvent, type RefObject } from 'react'

/** Functions that stop the current reply of each visible chat, by the element that contains the chat. */
const replies = new Map<Element, () => void>()

export function useRunningReply(conversation: RefObject<Element | null>, stop: (() => void) | undefined): void {
  const isRunning = stop !== undefined
  const latest = useEffectEvent(() => stop?.())
  useEffect(() => {
    const element = conversation.current
    if (!element || !isRunning) return undefined
    replies.set(element, () => latest())
    return () => void replies.delete(element)
  }, [conversation, isRunning])
}

/** Stops the reply of the chat within an element, but nothing else that runs for that chat. */
export const stopReplyIn = (root: Element): void => Array.from(replies).find(([conversation]) => root.contains(conversation))?.[1]()
