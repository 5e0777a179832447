// What screen readers and tooltips call the controls that show a symbol only. Controls that have a text of their own in
// the page's tables use that one.
import { LANG } from './state.ts';

/**
 * The order counts: a name's position here is the position of its text in every line of LABELS. A
 * new name needs a text at the same place in each language, and the compiler can't check that,
 * since the lines are plain strings.
 */
const NAMES = ['like', 'prev', 'next', 'pause', 'repeat', 'mute', 'volume', 'seek', 'close'] as const;
export type Label = (typeof NAMES)[number];

/** One line a language, in the order of NAMES. */
const LABELS: Record<string, string> = {
  en: 'Like | Previous song | Next song | Pause | Repeat | Mute | Volume | Position in the song | Close',
  ko: '좋아요 | 이전 곡 | 다음 곡 | 일시정지 | 반복 | 음소거 | 음량 | 재생 위치 | 닫기',
  ja: 'いいね | 前の曲 | 次の曲 | 一時停止 | リピート | ミュート | 音量 | 再生位置 | 閉じる',
  'zh-tw': '喜歡 | 上一首 | 下一首 | 暫停 | 重複播放 | 靜音 | 音量 | 播放位置 | 關閉',
  es: 'Me gusta | Canción anterior | Canción siguiente | Pausa | Repetir | Silenciar | Volumen | Posición en la canción | Cerrar',
  'pt-br':
    'Curtir | Música anterior | Próxima música | Pausar | Repetir | Sem som | Volume | Posição na música | Fechar',
  fr: 'J’aime | Morceau précédent | Morceau suivant | Pause | Répéter | Couper le son | Volume | Position dans le morceau | Fermer',
  de: 'Gefällt mir | Voriger Song | Nächster Song | Pause | Wiederholen | Stumm | Lautstärke | Stelle im Song | Schließen',
  it: 'Mi piace | Brano precedente | Brano successivo | Pausa | Ripeti | Muto | Volume | Posizione nel brano | Chiudi',
  ru: 'Нравится | Предыдущая песня | Следующая песня | Пауза | Повтор | Без звука | Громкость | Место в песне | Закрыть',
  id: 'Suka | Lagu sebelumnya | Lagu berikutnya | Jeda | Ulangi | Bisukan | Volume | Posisi lagu | Tutup',
  vi: 'Thích | Bài trước | Bài tiếp theo | Tạm dừng | Lặp lại | Tắt tiếng | Âm lượng | Vị trí trong bài | Đóng',
  th: 'ถูกใจ | เพลงก่อนหน้า | เพลงถัดไป | หยุดชั่วคราว | เล่นซ้ำ | ปิดเสียง | ระดับเสียง | ตำแหน่งในเพลง | ปิด',
  tr: 'Beğen | Önceki şarkı | Sonraki şarkı | Duraklat | Tekrarla | Sessiz | Ses düzeyi | Şarkıdaki konum | Kapat',
  hi: 'पसंद | पिछला गाना | अगला गाना | रोकें | दोहराएँ | म्यूट | आवाज़ | गाने में जगह | बंद करें',
};

/**
 * Split once, when the module is loaded. A language without a line of its own gets the English one
 * as a whole. The separator includes its spaces, so the texts come out without any around them.
 */
const labels = (LABELS[LANG] ?? LABELS['en']!).split(' | ');

/**
 * For example, 'pause' is at index 3, which gives 'Pausar' in the pt-br line. The type Label
 * admits only listed names, so indexOf finds each of them.
 */
export function say(name: Label): string {
  return labels[NAMES.indexOf(name)]!;
}
