// The worker that turns a WAV file into an MP3. The admin screen loads it when it has one.
import './admin/studio/upload/converter.ts';
