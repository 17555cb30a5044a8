/*
 * Draws a row for each kind of device, video before audio, with a menu of what the site may do
 * with it. A choice is sent to the server side for the given target and is not stored here, so the
 * menu shows a new value only once the capture prop brings it.
 */
import { Mic, Video } from 'lucide-react'
import { CAPTURE_SETTINGS, type CaptureKind, type PageCapture } from '../../../../../shared/browser/captures.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/select.tsx'
import { act } from './act.ts'
import { DEVICE_NAMES, SETTING_LABELS } from './device-words.ts'

const ROWS: readonly CaptureKind[] = ['video', 'audio']

/** What the page's site may do with each device from now on. */
export const SiteSettings = ({ capture, targetId }: { capture: Pick<PageCapture, 'settings'>; targetId: string }) => (
  <div className="grid gap-2">
    {ROWS.map((type) => {
      const Mark = type === 'video' ? Video : Mic
      const choose = (value: string) => {
        // The menu hands back a plain string. Looking it up narrows it to a known setting, and a
        // value outside the list sends nothing.
        const setting = CAPTURE_SETTINGS.find((one) => one === value)
        // A rejected call ends in a toast, and the menu goes on showing the setting from the prop.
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
