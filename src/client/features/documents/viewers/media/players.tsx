import {
  MediaCaptionsButton,
  MediaControlBar,
  MediaController,
  MediaFullscreenButton,
  MediaLoadingIndicator,
  MediaMuteButton,
  MediaPipButton,
  MediaPlaybackRateButton,
  MediaPlayButton,
  MediaPreviewThumbnail,
  MediaPreviewTimeDisplay,
  MediaTimeDisplay,
  MediaTimeRange,
  MediaVolumeRange,
} from 'media-chrome/react'
import { type CSSProperties, type ReactEventHandler, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { skipToken, useQuery } from '@tanstack/react-query'
import { cn } from '../../../../kit/tools/cn.ts'
import { joinPlayers, playFrom, readUnknownDuration } from '../../../../kit/tools/media-players.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { fileVersionOf, getComputerFileUrl, getStoryboardUrl } from '../../../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../../../shared/host-path.ts'
import { useComputerFolder } from '../../../../common/files/folders/computer-folder.ts'
import { useJustOpened } from './just-opened.ts'
import { captionsLabel, storyboardTrack, webVttOf } from './track-text.ts'

/** Somebody who has watched for this long may want to seek, so the timeline's previews are made. */
const WATCHED_SECONDS = 10

type PlayerProps = {
  /** Whether the file starts by itself if the person has just opened it. */
  autoPlay: boolean
  hostPath: string
  /** Whether this is the file's own place. Playback continues there where it was left, as long as the window is open. */
  isOwnPlace: boolean
  onError: () => void
  src: string
}

export function VideoPlayer({ onError, ...session }: PlayerProps) {
  const { hostPath, src } = session
  const media = usePlayerSession<HTMLVideoElement>(session)
  const [wantsPreviews, setWantsPreviews] = useState(false)
  const captions = useSiblingCaptions(hostPath)
  const previews = useStoryboardTrack(hostPath, src, wantsPreviews)

  const onLoadedMetadata: ReactEventHandler<HTMLVideoElement> = ({ currentTarget }) => {
    readUnknownDuration(currentTarget)
    // The browser plays the sound of a film even if it can't decode its pictures.
    if (currentTarget.videoWidth > 0) return
    const asked = rpcClient.files.probeMedia.call({ path: hostPath })
    void asked.then((probe) => probe?.picture && onError()).catch(() => undefined)
  }

  return (
    <div
      className="@container absolute inset-0 overflow-clip"
      data-preset=""
      // The player's own frame gets no events until its second render.
      onPointerMoveCapture={wantsPreviews ? undefined : () => setWantsPreviews(true)}
    >
      <MediaController className="group size-full bg-black" style={VIDEO_SKIN}>
        <video
          className={cn('size-full object-contain', CAPTIONS_ABOVE_CONTROLS)}
          onError={onError}
          onLoadedMetadata={onLoadedMetadata}
          onTimeUpdate={
            wantsPreviews
              ? undefined
              : ({ currentTarget }) => !currentTarget.seeking && currentTarget.currentTime >= WATCHED_SECONDS && setWantsPreviews(true)
          }
          playsInline
          ref={media}
          slot="media"
        >
          {captions && <track default kind="captions" label={captions.label} src={captions.src} />}
          {previews && <track default kind="metadata" label="thumbnails" src={previews} />}
        </video>
        <MediaLoadingIndicator slot="centered-chrome" />
        <MediaControlBar className="w-full px-1.5 pt-8 pb-1 [background:linear-gradient(transparent,oklch(0_0_0/65%))]">
          <MediaPlayButton />
          <MediaTimeRange className={cn('group/range', PREVIEW_UNDER_POINTER)} style={STILL}>
            <MediaPreviewThumbnail
              className="not-[[mediapreviewimage]]:hidden group-hover/range:visible group-hover/range:opacity-100"
              slot="preview"
            />
            <MediaPreviewTimeDisplay slot="preview" />
          </MediaTimeRange>
          <MediaTimeDisplay className="px-1.5 tabular-nums" showDuration />
          <MediaMuteButton />
          <MediaVolumeRange className="hidden w-20 @xl:inline-flex" style={STILL} />
          {captions && <MediaCaptionsButton />}
          <MediaPlaybackRateButton className="hidden @md:inline-flex" />
          <MediaPipButton className="hidden @md:inline-flex" />
          <MediaFullscreenButton />
        </MediaControlBar>
      </MediaController>
    </div>
  )
}

export function AudioPlayer({ name, onError, ...session }: PlayerProps & { name: string }) {
  const media = usePlayerSession<HTMLAudioElement>(session)
  return (
    <div className="@container absolute inset-0 grid place-items-center p-6">
      <div className="flex w-full max-w-120 min-w-0 flex-col items-center gap-4">
        <FileTypeIcon className="size-12" fileName={name} />
        <p className="max-w-full text-center text-base font-medium wrap-anywhere">{name}</p>
        <MediaController audio className="w-full rounded-2xl bg-card p-1 shadow-sm" data-preset="" style={AUDIO_SKIN}>
          <audio onError={onError} onLoadedMetadata={({ currentTarget }) => readUnknownDuration(currentTarget)} ref={media} slot="media" />
          <MediaControlBar className="w-full">
            <MediaPlayButton />
            <MediaTimeRange style={STILL} />
            <MediaTimeDisplay className="px-1.5 tabular-nums" showDuration />
            <MediaMuteButton />
            <MediaPlaybackRateButton className="hidden @md:inline-flex" />
          </MediaControlBar>
        </MediaController>
      </div>
    </div>
  )
}

const CAPTIONS_ABOVE_CONTROLS = 'group-[:not([userinactive])]:[&::-webkit-media-text-track-container]:-translate-y-10'
/** The player shows previews only if the screen reports a mouse, which many virtual screens don't. */
const PREVIEW_UNDER_POINTER = 'hover:[&::part(preview-box)]:visible hover:[&::part(preview-box)]:opacity-100'
/** A range already shows its thumb on hover, and needs no background for it. */
const STILL = { '--media-control-hover-background': 'transparent' } as CSSProperties
/** The custom properties that style the player's parts. */
const SKIN = {
  '--media-control-background': 'transparent',
  '--media-control-height': '20px',
  '--media-control-padding': '6px',
  '--media-font-family': 'var(--font-ui)',
  '--media-font-size': 'var(--type-xs)',
  '--media-range-thumb-height': '12px',
  '--media-range-thumb-width': '12px',
  '--media-range-track-border-radius': '2px',
  '--media-range-track-height': '4px',
  '--media-focus-box-shadow': 'inset 0 0 0 3px color-mix(in oklab, var(--ring) 50%, transparent)',
}
const VIDEO_SKIN = {
  ...SKIN,
  '--media-control-hover-background': 'oklch(1 0 0 / 14%)',
  '--media-focus-box-shadow': 'inset 0 0 0 2px white',
  '--media-preview-background': 'oklch(0 0 0 / 75%)',
  '--media-preview-border-radius': 'var(--corner-sm)',
  '--media-primary-color': 'white',
  '--media-range-track-background': 'oklch(1 0 0 / 30%)',
  '--media-secondary-color': 'transparent',
} as CSSProperties
const AUDIO_SKIN = {
  ...SKIN,
  '--media-control-hover-background': 'var(--accent)',
  '--media-primary-color': 'var(--foreground)',
  '--media-range-bar-color': 'var(--brand)',
  '--media-range-thumb-background': 'var(--brand)',
  '--media-range-track-background': 'var(--accent)',
  '--media-secondary-color': 'transparent',
} as CSSProperties

/** Where playback of each file was left, in seconds. */
const places = new Map<string, number>()

/**
 * Returns the ref for a player's media element, and registers the element among the window's players while the caller is mounted. The file's
 * next version, which has another `src`, goes on where the last one was.
 */
function usePlayerSession<Media extends HTMLMediaElement>({ autoPlay, hostPath, isOwnPlace, src }: Omit<PlayerProps, 'onError'>) {
  const media = useRef<Media>(null)
  const isJustOpened = useJustOpened(hostPath)
  const [startsItself] = useState(autoPlay && isJustOpened)
  useLayoutEffect(() => {
    if (media.current) playFrom(media.current, src)
  }, [src])
  useLayoutEffect(() => {
    const element = media.current
    if (!element || !isOwnPlace) return undefined
    element.currentTime = places.get(hostPath) ?? 0
    return () => {
      // Until the length is known, the position may be that of the search for it.
      if (Number.isFinite(element.duration)) places.set(hostPath, element.ended ? 0 : element.currentTime)
    }
  }, [hostPath, isOwnPlace])
  useEffect(() => (media.current ? joinPlayers(media.current, { autoPlay: startsItself }) : undefined), [startsItself])
  return media
}

/** About ten times the size of an hour's captions. */
const MAX_CAPTION_BYTES = 5_000_000

const trackAddress = (text: string) => `data:text/vtt;charset=utf-8,${encodeURIComponent(text)}`

/** Finds captions in a file beside the video with the same name, such as "film.vtt" or "film.de.srt". */
function useSiblingCaptions(hostPath: string): { label: string; src: string } | undefined {
  const { data: folder } = useComputerFolder(folderOf(hostPath))
  const files = folder?.kind === 'listing' ? folder.entries : []
  const file = files
    .filter((entry) => entry.kind === 'file' && (entry.size ?? 0) <= MAX_CAPTION_BYTES)
    .map((entry) => ({ label: captionsLabel(nameOf(hostPath), entry.name), path: entry.path, version: fileVersionOf(entry) }))
    .find(({ label }) => label !== undefined)
  const url = file && getComputerFileUrl({ hostPath: file.path, version: file.version })
  const { data } = useQuery({
    queryKey: ['captions', url],
    queryFn: url
      ? async ({ signal }) => {
          const answer = await fetch(url, { signal })
          if (!answer.ok) throw new Error(`The captions were not read: ${answer.status}`)
          const { textToShow } = await import('../../../../../shared/file-text.ts')
          return trackAddress(webVttOf(textToShow(new Uint8Array(await answer.arrayBuffer()))))
        }
      : skipToken,
    retry: false,
  })
  return file?.label !== undefined && data ? { label: file.label, src: data } : undefined
}

/** The preview pictures for the timeline of the video version at `src`, made once `isWanted` is true. */
function useStoryboardTrack(hostPath: string, src: string, isWanted: boolean): string | undefined {
  const options = rpcClient.files.storyboard.queryOptions({ input: isWanted ? { path: hostPath } : skipToken, retry: false })
  const { data } = useQuery({ ...options, queryKey: [...options.queryKey, src] as never })
  return data ? trackAddress(storyboardTrack(data, getStoryboardUrl({ hostPath, version: data.version }))) : undefined
}
