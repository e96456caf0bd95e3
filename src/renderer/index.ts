import { startPage } from './app/start-up.ts';

startPage();
