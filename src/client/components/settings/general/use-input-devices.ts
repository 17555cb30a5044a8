import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { pickableInputs } from '../../dictation/session/microphone.ts'

const QUERY_KEY = ['dictation', 'input-devices']

/** The microphones that the system lists now, as they come and go; undefined until the first list is in. */
export function useInputDevices(): readonly MediaDeviceInfo[] | undefined {
  const client = useQueryClient()
  useEffect(() => {
    const { mediaDevices } = navigator
    const listAgain = () => void client.invalidateQueries({ queryKey: QUERY_KEY })
    mediaDevices.addEventListener('devicechange', listAgain)
    return () => mediaDevices.removeEventListener('devicechange', listAgain)
  }, [client])
  return useQuery({
    queryKey: QUERY_KEY,
    queryFn: async () => pickableInputs(await navigator.mediaDevices.enumerateDevices()),
    // They are the browser's own objects.
    structuralSharing: false,
  }).data
}
