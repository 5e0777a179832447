// The table of title codes that comes with the program.
import table from '../../common/title-codes.json' with { type: 'json' };
import { handle } from '../bridge/serve.ts';

handle('titleCodes', () => table);
