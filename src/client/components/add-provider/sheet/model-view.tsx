import { useEffect } from 'react'
import type { NewConnection } from '../../../lib/provider-connect/connect-providers.ts'

type ModelViewProps = { connection: NewConnection; onDone: () => void }

/** The model that new chats start on, asked right after something was connected. */
export function ModelView({ onDone }: ModelViewProps) {
  useEffect(onDone, [onDone])
  return null
}
