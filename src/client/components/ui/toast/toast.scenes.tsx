/*
 * Renders a toaster and puts on `window` what a script in the page needs to raise toasts and read
 * what they recorded.
 */
import { provideToastServices, toast, Toaster } from './index.ts'

const shown: string[] = []
const logged: unknown[][] = []
let isDeveloperMode = false
provideToastServices({
  recordWindowAction: ({ message }) => shown.push(message),
  logger: { error: (...data) => logged.push(data) },
  // Reads the variable anew at each call, so a later `setDeveloperMode` takes effect.
  isDeveloperMode: () => isDeveloperMode,
})
Object.assign(window, { toast, shown, logged, setDeveloperMode: (isOn: boolean) => (isDeveloperMode = isOn) })

export const Toasts = () => (
  <main>
    The window
    <Toaster />
  </main>
)
