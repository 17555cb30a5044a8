import { useEffect, useEffectEvent, type RefObject } from 'react'

/** The chats on screen whose agent is answering, by what each is drawn in, with how to stop that. */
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

/** Stops the reply of the chat within an element, and nothing else that runs for it. */
export const stopReplyIn = (root: Element): void => Array.from(replies).find(([conversation]) => root.contains(conversation))?.[1]()
