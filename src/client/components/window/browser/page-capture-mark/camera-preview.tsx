/*
 * Shows a camera stream in a muted, mirrored video: an effect sets the stream on the element
 * whenever it changes, and null clears the picture without one.
 */
import { useEffect, useRef } from 'react'

/** The person as they see themselves in a mirror. */
export function CameraPreview({ stream }: { stream: MediaStream | undefined }) {
  const picture = useRef<HTMLVideoElement>(null)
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
