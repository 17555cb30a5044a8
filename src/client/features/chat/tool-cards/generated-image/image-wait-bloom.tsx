import { useEffect, useRef, useState, type ReactNode } from 'react'

/** An animated soft light where a picture will appear. Shows `fallback` if WebGL isn't available. */
export function ImageWaitBloom({ fallback }: { fallback: ReactNode }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [isRefused, setRefused] = useState(false)
  useEffect(() => {
    const element = canvas.current
    if (!element) return undefined
    const draw = setUpBloom(element)
    let frame = requestAnimationFrame(function next(now) {
      if (!draw) return setRefused(true)
      draw(now / 1000)
      if (!matchMedia('(prefers-reduced-motion: reduce)').matches) frame = requestAnimationFrame(next)
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  return isRefused ? fallback : <canvas aria-hidden className="size-full bg-muted text-brand" height={90} ref={canvas} width={160} />
}

const VERTEX = 'attribute vec2 at; varying vec2 place; void main() { place = at * 0.5 + 0.5; gl_Position = vec4(at, 0.0, 1.0); }'
/** Three lights that move around independently. */
const FRAGMENT = `precision mediump float;
varying vec2 place; uniform float time; uniform vec3 color;
float light(float n) {
  vec2 middle = 0.5 + 0.32 * vec2(sin(time * (0.31 + 0.07 * n) + n * 2.1), cos(time * (0.23 + 0.05 * n) + n * 1.3));
  return exp(-9.0 * dot(place - middle, place - middle));
}
void main() { float glow = 0.3 * (light(0.0) + light(1.0) + light(2.0)) / 1.4; gl_FragColor = vec4(color * glow, glow); }`

/** Returns a function that draws the light at a given time. Undefined if it can't be drawn. */
function setUpBloom(canvas: HTMLCanvasElement): ((seconds: number) => void) | undefined {
  const gl = canvas.getContext('webgl')
  const program = gl?.createProgram()
  if (!gl || !program) return undefined
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, FRAGMENT],
  ] as const) {
    const shader = gl.createShader(kind)
    if (!shader) return undefined
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return undefined
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return undefined
  gl.useProgram(program)

  // A single triangle that covers the whole canvas.
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW)
  const at = gl.getAttribLocation(program, 'at')
  gl.enableVertexAttribArray(at)
  gl.vertexAttribPointer(at, 2, gl.FLOAT, false, 0, 0)
  gl.uniform3fv(gl.getUniformLocation(program, 'color'), colorOf(canvas))
  const time = gl.getUniformLocation(program, 'time')
  return (seconds) => {
    gl.uniform1f(time, seconds)
    gl.drawArrays(gl.TRIANGLES, 0, 3)
  }
}

/** The text colour of an element, in whatever format the theme defines it. */
function colorOf(element: Element): number[] {
  const pixel = new OffscreenCanvas(1, 1).getContext('2d')
  if (!pixel) return [0, 0, 0]
  pixel.fillStyle = getComputedStyle(element).color
  pixel.fillRect(0, 0, 1, 1)
  return Array.from(pixel.getImageData(0, 0, 1, 1).data.subarray(0, 3), (value) => value / 255)
}
