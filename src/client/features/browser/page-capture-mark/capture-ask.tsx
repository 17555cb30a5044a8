/*
 * Shows a question about a page's microphone and camera next to a live preview, and sends the
 * person's answer. The preview hook supplies the devices, the picked ids and one stream, which
 * feeds both the camera picture and the level bars. A pick in a menu goes back to that hook, and a
 * button sends its answer together with the picked devices. The component doesn't take itself away
 * after an answer.
 */
import { Mic, Video } from 'lucide-react'
import { type Ref, useEffect, useRef } from 'react'
import { CAPTURE_KINDS, type CaptureAnswer, type CaptureKinds, type PageCapture } from '../../../../shared/browser/captures.ts'
import { guardQuestion } from '../../../kit/tools/question-guard.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { act } from './act.ts'
import { DeviceMenu } from './device-menu.tsx'
import { DEVICE_NAMES, deviceWords } from './device-words.ts'
import { MicLevel } from './mic-level.tsx'
import { devicesOfKind } from './preview-devices.ts'
import { useCapturePreview } from './use-capture-preview.ts'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

type CaptureAskProps = {
  ask: CaptureKinds
  capture: Pick<PageCapture, 'devices' | 'site'>
  /** Gets the focus, so that a key that was meant for the page doesn't answer the question. */
  question: Ref<HTMLHeadingElement>
  targetId: string
}

/** Asks whether a page may use the microphone or camera, and shows what the page would see and hear. */
export function CaptureAsk({ ask, capture, question, targetId }: CaptureAskProps) {
  // One list holds the devices of both kinds: the menus split it, and an answer looks up either
  // kind by id. If opening fails, a list that isn't empty keeps the menus on screen, so that
  // another pick can be tried.
  const { devices, hasFailed, pick, picked, stream } = useCapturePreview(ask, capture.devices)

  // Sends labels instead of ids, because browsers give each origin its own device ids, and an id
  // from this window wouldn't fit the page's site.
  function say(answer: CaptureAnswer) {
    // A kind is left out if it wasn't asked for, if its picked id isn't listed, or if the device
    // has no label. For a microphone alone, the result is { audio: 'Fake Audio Input 1' }. The
    // double brackets keep each pair whole, since flatMap removes one level.
    const chosen = CAPTURE_KINDS.flatMap((kind) => {
      const label = devices.find(({ deviceId }) => deviceId === picked[kind])?.label
      return ask[kind] && label ? [[kind, label] as const] : []
    })
    act(rpcClient.browser.answerPageCaptureAsk.call({ answer, devices: Object.fromEntries(chosen), targetId }))
  }
  return (
    <div className="grid gap-3" ref={guardQuestion}>
      <h2 className="text-base font-semibold text-balance wrap-anywhere outline-none" ref={question} tabIndex={-1}>
        Let {capture.site || 'this page'} use your {deviceWords(ask)}?
      </h2>
      {ask.video && !hasFailed && <CameraPreview stream={stream} />}
      {hasFailed && <p className="text-soft-foreground">Couldn’t open your {deviceWords(ask)}. Another app may be using it.</p>}
      {/* Another device may be available. */}
      {(!hasFailed || devices.length > 0) && (
        <div className="grid gap-1.5">
          {ask.video && (
            <DeviceMenu
              devices={devicesOfKind(devices, 'video')}
              icon={<Video {...MARK} />}
              label={DEVICE_NAMES.video}
              onPick={(deviceId) => pick('video', deviceId)}
              picked={picked.video}
            />
          )}
          {ask.audio && (
            <DeviceMenu
              devices={devicesOfKind(devices, 'audio')}
              end={<MicLevel stream={stream} />}
              icon={<Mic {...MARK} />}
              label={DEVICE_NAMES.audio}
              onPick={(deviceId) => pick('audio', deviceId)}
              picked={picked.audio}
            />
          )}
        </div>
      )}
      <div className="flex gap-2">
        <Button onClick={() => say('visit')} size="sm" type="button" variant="brand">
          This time
        </Button>
        <Button onClick={() => say('always')} size="sm" type="button" variant="outline">
          Always
        </Button>
        <Button className="ml-auto" onClick={() => say('never')} size="sm" type="button" variant="ghost">
          Never
        </Button>
      </div>
    </div>
  )
}

/** The camera's picture, mirrored. */
function CameraPreview({ stream }: { stream: MediaStream | undefined }) {
  const picture = useRef<HTMLVideoElement>(null)
  // The stream is an object and can't be written as an attribute, so it is set on the element.
  // Null lets go of the previous stream.
  useEffect(() => {
    if (picture.current) picture.current.srcObject = stream ?? null
  }, [stream])
  return (
    <video
      aria-label="Your camera"
      autoPlay
      className="aspect-video w-full -scale-x-100 rounded-lg bg-muted object-cover"
      muted
      playsInline
      ref={picture}
    />
  )
}
