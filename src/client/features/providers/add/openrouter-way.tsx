/*
 * Runs a browser sign-in that ends with a new OpenRouter connection, and reports its id through
 * `onConnected`. Each click on the button starts one attempt with its own abort controller, kept
 * in a ref so that the cancel button and unmounting can both reach it. The waiting flag and the
 * line of text are local state, and an attempt that was aborted leaves both alone.
 */
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useEffect, useRef, useState } from 'react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { BrowserHandoffButton } from '../../../common/links/browser-handoff-button.tsx'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'

type OpenRouterWayProps = {
  disabled: boolean
  /** The name for the new connection. */
  displayName: string
  onConnected: (id: AIProviderConfigId | undefined) => void
}

const OFFER = 'OpenRouter makes a key for Tesselwick in your browser. You can also paste one below.'

/** Connects OpenRouter without typing: OpenRouter creates the key on a page in the person's browser. */
export function OpenRouterWay({ disabled, displayName, onConnected }: OpenRouterWayProps) {
  const [isWaiting, setWaiting] = useState(false)
  const [line, setLine] = useState(OFFER)
  const attempt = useRef<AbortController>(undefined)
  const button = useRef<HTMLButtonElement>(null)
  // Wait a frame, until the list in which OpenRouter was chosen has given the focus back.
  useEffect(() => {
    const frame = requestAnimationFrame(() => button.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [])
  // Nobody would see the result.
  useEffect(() => () => attempt.current?.abort(), [])

  const connect = async () => {
    // The signal is held in this call's own scope, because `attempt.current` may already belong to
    // a later attempt when the answer arrives.
    const { signal } = (attempt.current = new AbortController())
    setWaiting(true)
    setLine('Finish connecting OpenRouter in your browser')
    let next = OFFER
    try {
      const { id, outcome } = await rpcClient.openRouterConnection.connect.call({ displayName }, { signal })
      // `cancel` has already reset the button and the line. Going on here could overwrite the text
      // of a newer attempt.
      if (signal.aborted) return
      // Returns with `isWaiting` still true, so the button doesn't offer a second connection
      // before the parent moves on.
      if (outcome === 'connected') return onConnected(id)
      if (outcome === 'declined') next = 'OpenRouter didn’t create a key. Try again, or paste one below.'
    } catch (error) {
      if (signal.aborted) return
      next = reasonOf(error) || 'Something went wrong. Try again, or paste a key below.'
    }
    setWaiting(false)
    setLine(next)
  }
  const cancel = () => {
    attempt.current?.abort()
    setWaiting(false)
    setLine(OFFER)
  }
  return (
    <div className="grid justify-items-start gap-1.5">
      <BrowserHandoffButton
        disabled={disabled}
        icon={<AIProviderIcon className="size-4" type="openrouter" />}
        onCancel={cancel}
        onStart={() => void connect()}
        ref={button}
        variant="outline"
        waiting={isWaiting}
      >
        Continue with OpenRouter
      </BrowserHandoffButton>
      <p className="text-xs text-muted-foreground" role="status">
        {line}
      </p>
    </div>
  )
}
