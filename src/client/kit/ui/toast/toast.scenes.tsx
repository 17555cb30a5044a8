/*
 * Draws a page with a reply field and one with a chat's reply box, and gives tests the means to
 * show toasts and see what was recorded and logged.
 */
import { useState } from 'react'
import { provideToastServices, toast, Toaster } from './index.ts'

const shown: string[] = []
const logged: unknown[][] = []
let isDeveloperMode = false
provideToastServices({
  recordWindowAction: ({ message }) => shown.push(message),
  logger: { error: (...data) => logged.push(data) },
  isDeveloperMode: () => isDeveloperMode,
})
// The arrays are the ones that the services push to. The developer mode is read when an error is
// shown, so switching it affects only later toasts.
Object.assign(window, { toast, shown, logged, setDeveloperMode: (isOn: boolean) => (isDeveloperMode = isOn) })

/** A chat in a narrow window, whose reply box is where toasts would appear. */
export function OverChat() {
  const [lines, setLines] = useState(1)
  Object.assign(window, { setLines })
  return (
    <main className="flex h-screen flex-col">
      <div className="grow" />
      <div className="px-6 pb-4" data-composer-column>
        <div className="rounded-2xl border border-input bg-card" data-slot="composer" style={{ height: 60 + lines * 24 }} />
      </div>
      <Toaster />
    </main>
  )
}

export const Toasts = () => (
  <main>
    <input aria-label="Reply" />
    <Toaster />
  </main>
)
