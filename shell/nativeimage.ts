// Pictures of the main process: icons, and what a window shows.
import { readFileSync } from 'node:fs';

export type Size = { width: number; height: number };

export class NativeImage {
  constructor(
    private png: Buffer,
    private size: Size = sizeOf(png),
  ) {}
  isEmpty = () => this.png.length === 0;
  getSize = () => this.size;
  toPNG = () => this.png;
  toDataURL = () => `data:image/png;base64,${this.png.toString('base64')}`;
  /** Icons are the only pictures that the program resizes, and none is drawn here: the size alone is kept. */
  resize({ width = this.size.width, height = this.size.height }: Partial<Size> & { quality?: string }) {
    return new NativeImage(this.png, { width, height });
  }
  setTemplateImage(_on: boolean) {}
}

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromBuffer: (buffer: Buffer) => new NativeImage(buffer),
  createFromPath(path: string) {
    try {
      return new NativeImage(readFileSync(path));
    } catch {
      return nativeImage.createEmpty();
    }
  },
};

/** A PNG names its size at a fixed place. */
function sizeOf(png: Buffer): Size {
  const isPng = png.length > 24 && png.readUInt32BE(0) === 0x89504e47;
  return isPng ? { width: png.readUInt32BE(16), height: png.readUInt32BE(20) } : { width: 0, height: 0 };
}
