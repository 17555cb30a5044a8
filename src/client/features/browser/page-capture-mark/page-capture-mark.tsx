import { Mic, MicOff, Video, VideoOff } from 'lucide-react'
import { useRef, useState } from 'react'
import { CAPTURE_SETTINGS, type CaptureKind, type CaptureKinds, type PageCapture } from '../../../../shared/browser/captures.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { getGuest, pooledGuest } from '../../../common/pages/pool.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { act } from './act.ts'
import { CaptureAsk } from './capture-ask.tsx'
import { CaptureTabIcon } from './capture-tab-icon.tsx'
import { DEVICE_NAMES, deviceWords, SETTING_LABELS } from './device-words.ts'
import { isSilent, usePageCaptures } from './use-page-captures.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'

/** Shown in the address field of a page that is using the microphone or camera, asks for them, or was refused them. */
export function PageCaptureMark({ targetId }: { targetId: BrowserTargetId }) {
  const capture = usePageCaptures().find((one) => one.targetId === targetId)
  return capture && <Mark capture={capture} targetId={targetId} />
}

type MarkProps = { capture: PageCapture; targetId: BrowserTargetId }

function Mark({ capture, targetId }: MarkProps) {
  const [isOpen, setOpen] = useState(false)
  const { ask, using } = capture
  const { headline } = standingOf(capture)
  const isUp = useIsActiveTab()
  const question = useRef<HTMLHeadingElement>(null)
  const onOpenChange = (next: boolean) => {
    setOpen(next)
    if (!next && ask) act(rpcClient.browser.answerPageCaptureAsk.call({ answer: 'dismiss', devices: {}, targetId }))
  }
  const refused = ask ?? refusedOf(capture)
  const Off = refused.video && !refused.audio ? VideoOff : MicOff
  return (
    <Popover onOpenChange={onOpenChange} open={isUp && (isOpen || ask !== null)}>
      <ToolbarTooltip label={headline}>
        <PopoverTrigger asChild>
          <Button className="bg-transparent!" size="icon-sm" type="button" variant="ghost">
            {isUsing(using) || ask ? (
              <CaptureTabIcon paused={isSilent(capture)} using={isUsing(using) ? using : (ask ?? using)} />
            ) : (
              <Off absoluteStrokeWidth className="text-warning-ink" size={16} strokeWidth={1.5} />
            )}
          </Button>
        </PopoverTrigger>
      </ToolbarTooltip>
      <PopoverContent
        align="end"
        aria-label={headline}
        className="w-80"
        initialFocus={() => !ask || (isFree(targetId) && question.current)}
        isQuestion={ask !== null}
      >
        {ask ? (
          <CaptureAsk ask={ask} capture={capture} question={question} targetId={targetId} />
        ) : (
          <Panel capture={capture} targetId={targetId} />
        )}
      </PopoverContent>
    </Popover>
  )
}

/** Whether the focus is in the page that asks, or nowhere. If not, the person is busy elsewhere. */
function isFree(targetId: BrowserTargetId): boolean {
  const { activeElement, body } = document
  return activeElement === body || activeElement === pooledGuest(targetId)?.guest.element
}

const isUsing = ({ audio, video }: CaptureKinds) => audio || video

const refusedOf = ({ blocked, refused, system }: PageCapture): CaptureKinds =>
  blocked ?? refused ?? { audio: system === 'microphone', video: system === 'camera' }

/** What to say about a page's capture, most urgent first. */
function standingOf(capture: PageCapture): { headline: string; text?: string } {
  const { ask, blocked, refused, site, system, unstoppable, using } = capture
  const page = site || 'This page'
  if (ask) return { headline: `${page} wants to use your ${deviceWords(ask)}` }
  if (isUsing(using))
    return {
      headline: `${page} ${isSilent(capture) ? 'is getting nothing from' : 'is using'} your ${deviceWords(using)}`,
      ...(unstoppable && { text: 'It didn’t stop. Reload the page to end it.' }),
    }
  if (system)
    return { headline: `Tesselwick isn’t allowed to use your ${system}`, text: 'Allow it in the system’s settings, then reload the page.' }
  if (blocked)
    return {
      headline: `${page} isn’t allowed to use your ${deviceWords(blocked)}`,
      text: 'You chose “Never allow”. Change that here, then reload the page.',
    }
  const wanted = refused && isUsing(refused) ? deviceWords(refused) : 'microphone and camera'
  return {
    headline: `${page} wanted to use your ${wanted}`,
    text: `It asked ${refused?.isAgents ? 'while an agent was using it' : 'before you clicked anything'}. If you allow it, the page reloads.`,
  }
}

/** Shows what the page is doing, how to stop it, and what its site may do in future. */
function Panel({ capture, targetId }: MarkProps) {
  const { origin, pausable, paused, refused, unstoppable, using } = capture
  const { headline, text } = standingOf(capture)
  const { allowPageCapture, pausePageCapture, stopPageCapture } = rpcClient.browser
  return (
    <div className="grid gap-3">
      <div className="grid gap-1">
        <h2 className="text-base font-semibold text-balance wrap-anywhere">{headline}</h2>
        {text && <p className="text-pretty text-soft-foreground">{text}</p>}
      </div>
      {isUsing(using) ? (
        <div className="flex gap-2">
          {unstoppable ? (
            <Button onClick={() => getGuest(targetId)?.reload()} size="sm" type="button">
              Reload
            </Button>
          ) : (
            <Button onClick={() => act(stopPageCapture.call({ targetId }))} size="sm" type="button">
              Stop
            </Button>
          )}
          {(pausable || paused) && (
            <Button onClick={() => act(pausePageCapture.call({ paused: !paused, targetId }))} size="sm" type="button" variant="outline">
              {paused ? 'Resume' : 'Pause'}
            </Button>
          )}
        </div>
      ) : (
        refused &&
        origin && (
          <Button className="justify-self-start" onClick={() => act(allowPageCapture.call({ targetId }))} size="sm" type="button">
            Allow this time
          </Button>
        )
      )}
      {origin && (
        <div className="border-t border-border pt-3">
          <SiteSettings capture={capture} targetId={targetId} />
        </div>
      )}
    </div>
  )
}

const ROWS: readonly CaptureKind[] = ['video', 'audio']

/** What the page's site may do with each device in future. */
const SiteSettings = ({ capture, targetId }: { capture: Pick<PageCapture, 'settings'>; targetId: string }) => (
  <div className="grid gap-2">
    {ROWS.map((type) => {
      const Mark = type === 'video' ? Video : Mic
      const choose = (value: string) => {
        const setting = CAPTURE_SETTINGS.find((one) => one === value)
        if (setting) act(rpcClient.browser.setPageCaptureSetting.call({ setting, targetId, type }))
      }
      return (
        <div className="flex items-center gap-2" key={type}>
          <Mark absoluteStrokeWidth className="flex-none text-muted-foreground" size={16} strokeWidth={1.5} />
          <span className="flex-1">{DEVICE_NAMES[type]}</span>
          <Select onValueChange={choose} value={capture.settings[type]}>
            <SelectTrigger aria-label={DEVICE_NAMES[type]} className="w-34" size="sm">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {CAPTURE_SETTINGS.map((setting) => (
                <SelectItem key={setting} value={setting}>
                  {SETTING_LABELS[setting]}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </div>
      )
    })}
  </div>
)
