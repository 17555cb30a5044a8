/** The notes of each cue, in hertz: up as the microphone opens, and down as it closes. */
const CUES = { start: [523.25, 783.99], stop: [783.99, 523.25] }
export type DictationCue = keyof typeof CUES
const STEP_S = 0.085
const RISE_S = 0.01
const NOTE_S = 0.18
const VOLUME = 0.08
const SILENCE = 0.0001

let context: AudioContext | undefined

/** Says by ear that the recording begins or has ended. */
export function playDictationCue(cue: DictationCue): void {
  try {
    context ??= new AudioContext()
    const { currentTime, destination } = context
    for (const [index, frequency] of CUES[cue].entries()) {
      const at = currentTime + index * STEP_S
      const volume = new GainNode(context, { gain: 0 })
      volume.gain.setValueAtTime(0, at)
      volume.gain.linearRampToValueAtTime(VOLUME, at + RISE_S)
      volume.gain.exponentialRampToValueAtTime(SILENCE, at + NOTE_S)
      const tone = new OscillatorNode(context, { frequency })
      tone.connect(volume).connect(destination)
      tone.start(at)
      tone.stop(at + NOTE_S)
    }
  } catch {
    // Without a way to play sounds the controls alone say it.
  }
}
