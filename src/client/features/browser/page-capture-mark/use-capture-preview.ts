import { useEffect, useState } from 'react'
import type { CaptureDevices, CaptureKind, CaptureKinds } from '../../../../shared/browser/captures.ts'
import { previewedDevices, type DeviceIds } from './preview-devices.ts'

type CapturePreview = {
  stream: MediaStream | undefined
  devices: readonly MediaDeviceInfo[]
  picked: DeviceIds
  pick: (kind: CaptureKind, deviceId: string) => void
  /** The preview can't be shown, because there is no such device or another program is using it. */
  hasFailed: boolean
}

const NO_DEVICES: readonly MediaDeviceInfo[] = []
const pinned = (deviceId: string | undefined) => (deviceId === undefined ? true : { deviceId: { exact: deviceId } })

/**
 * Opens what the page would get if the person agreed. It is closed together with the question, and streams that arrive later are closed at
 * once.
 */
export function useCapturePreview({ audio, video }: CaptureKinds, kept: CaptureDevices): CapturePreview {
  const { audio: keptAudio, video: keptVideo } = kept
  const [wanted, setWanted] = useState<DeviceIds>({})
  const [picked, setPicked] = useState<DeviceIds>({})
  const [stream, setStream] = useState<MediaStream>()
  const [devices, setDevices] = useState(NO_DEVICES)
  const [hasFailed, setFailed] = useState(false)
  const { audio: wantedAudio, video: wantedVideo } = wanted

  useEffect(() => {
    if (!audio && !video) return undefined
    let isLive = true
    let opened: MediaStream | undefined
    const end = () => opened?.getTracks().forEach((track) => track.stop())
    async function open() {
      opened = await navigator.mediaDevices.getUserMedia({
        ...(audio && { audio: pinned(wantedAudio) }),
        ...(video && { video: pinned(wantedVideo) }),
      })
      if (!isLive) return end()
      setStream(opened)
      setFailed(false)
      const listed = await navigator.mediaDevices.enumerateDevices()
      if (!isLive) return
      setDevices(listed)
      const now = { audio: wantedAudio, video: wantedVideo }
      const next = previewedDevices(opened.getTracks(), { devices: listed, kept: { audio: keptAudio, video: keptVideo }, wanted: now })
      setPicked(next.picked)
      // Open the preview again only if a different device should be shown.
      if (next.wanted.audio !== wantedAudio || next.wanted.video !== wantedVideo) setWanted(next.wanted)
    }
    open().catch(() => {
      end()
      if (!isLive) return
      setStream(undefined)
      setFailed(true)
    })
    return () => {
      isLive = false
      end()
    }
  }, [audio, keptAudio, keptVideo, video, wantedAudio, wantedVideo])

  function pick(kind: CaptureKind, deviceId: string) {
    setPicked((before) => ({ ...before, [kind]: deviceId }))
    setWanted((before) => ({ ...before, [kind]: deviceId }))
  }
  return { devices, hasFailed, pick, picked, stream }
}
