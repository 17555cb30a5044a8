import { useQuery } from '@tanstack/react-query'
import { Bug, Monitor, Moon, Sun } from 'lucide-react'
import { useLayoutEffect } from 'react'
import { useAtom, useAtomValue } from 'jotai'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { Popover, PopoverTrigger } from '../../kit/ui/popover.tsx'
import { CELL_CLASS, Fact, Pairs, StripButton, StripHeading, StripPopover } from '../../kit/ui/cells.tsx'
import { DeveloperErrors } from './developer-errors.tsx'
import { instanceLabel } from './instance-label.ts'
import { chatNotesAtom } from '../../common/base/developer-strip.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import { useTheme } from '../../common/base/theme-provider.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'

/** A strip at the bottom of every window with tools for the app's developers. */
export function DeveloperStrip({ onOpenDebugPages }: { onOpenDebugPages?: () => void }) {
  useRoomForStrip()
  return (
    <div
      aria-label="Developer strip"
      className="flex h-6 shrink-0 items-center bg-developer-soft px-1 text-2xs text-developer select-none"
      role="toolbar"
    >
      <Instance />
      <ChatNotesToggle className={CELL_CLASS} />
      <div className="flex-1" />
      <DeveloperErrors />
      <ThemeToggle />
      {onOpenDebugPages ? (
        <StripButton onClick={onOpenDebugPages}>
          <Bug size={13} />
          Debug pages
        </StripButton>
      ) : (
        <Fact label="window" value="setup" />
      )}
    </div>
  )
}

/** Moves whatever is in the window's lower corner above the strip. */
function useRoomForStrip() {
  useLayoutEffect(() => {
    const { style } = document.documentElement
    style.setProperty('--developer-strip', '1.5rem')
    return () => void style.removeProperty('--developer-strip')
  }, [])
}

/** Tells apart several running instances of the app. */
function Instance() {
  const { data: facts } = useQuery(rpcClient.debug.instance.queryOptions({ staleTime: Infinity }))
  const label = facts && instanceLabel(facts)
  if (!label) return <Fact label="Tesselwick" value={facts?.version ?? ''} />
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Fact label="instance" value={label} />
      </PopoverTrigger>
      <StripPopover align="start" className="w-88">
        <StripHeading title="This instance" />
        <div className="p-3">
          <Pairs pairs={facts} />
        </div>
      </StripPopover>
    </Popover>
  )
}

const SHOWS_A_TRANSCRIPT = /^\/(?:(?:chats|tasks)\/[^/?]|debug\/transcript)/

/** Turns the notes beside the transcript on and off. Only shown while the active tab has a transcript. */
function ChatNotesToggle({ className }: { className: string }) {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const [isOn, setOn] = useAtom(chatNotesAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  if (!tab || !SHOWS_A_TRANSCRIPT.test(tab.pathname)) return null
  return (
    <button aria-pressed={isOn} className={className} data-chat-notes="" onClick={() => setOn(!isOn)} type="button">
      <span className="opacity-65">chat notes</span> {isOn ? 'on' : 'off'}
    </button>
  )
}

const TOOLTIP_MS = 300
const GLYPHS = { dark: Moon, light: Sun, system: Monitor }

const systemChord = () => formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS.themeSystem.accelerator, isMacOS()))

/** Switches between the light and the dark theme. The window then no longer follows the system. */
function ThemeToggle() {
  const { resolvedTheme, setTheme, theme } = useTheme()
  const next = resolvedTheme === 'dark' ? 'light' : 'dark'
  const Glyph = GLYPHS[theme === 'system' ? 'system' : resolvedTheme]
  return (
    <Tooltip delayDuration={TOOLTIP_MS}>
      <TooltipTrigger asChild>
        <button aria-label={`Switch to ${next} theme`} className={CELL_CLASS} onClick={() => setTheme(next)} type="button">
          <Glyph size={13} />
        </button>
      </TooltipTrigger>
      <TooltipContent side="top">
        <span>
          Switch to {next} <span className="opacity-65">{systemChord()} for system</span>
        </span>
      </TooltipContent>
    </Tooltip>
  )
}
