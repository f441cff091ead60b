#include "Listings.h"

namespace market
{
namespace
{
constexpr Industry industries[] = {
    { "银行", "银行", finance, 14, 6, 1900, 0, 38, 11, 92 },
    { "证券", "证券", finance, 10, 22, 120, 0, 28, 7, 76 },
    { "保险", "保险", finance, 3, 11, 2000, 0, 9, 12, 90 },
    { "多元金融", "金控 投资 租赁 信托", finance, 6, 25, 160, 0, 22, 7, 60 },
    { "半导体", "微电 半导 芯片 集成 晶圆", technology, 32, 55, 110, 36, 14, 9, 30 },
    { "消费电子", "精密 智显 声学 光电", technology, 24, 30, 80, 18, 6, 10, 50 },
    { "元件", "电子 电路 元件", technology, 14, 32, 75, 22, 9, 10, 42 },
    { "光学光电子", "光电 光学 显示", technology, 22, 35, 60, 20, 6, 6, 45 },
    { "电子化学品", "电材 新材", technology, 9, 40, 60, 32, 14, 8, 30 },
    { "软件开发", "软件 数码 信息 软通", technology, 34, 60, 60, 55, 10, 7, 30 },
    { "IT服务", "信息 数科 系统 智联", technology, 28, 48, 55, 30, 6, 6, 42 },
    { "计算机设备", "科技 智能 数控", technology, 20, 40, 60, 33, 9, 8, 38 },
    { "通信设备", "通信 光通 讯科", technology, 22, 35, 65, 28, 8, 8, 42 },
    { "通信服务", "网络 通服", technology, 10, 26, 400, 30, 12, 9, 36 },
    { "游戏", "互娱 网游", technology, 8, 24, 110, 68, 20, 13, 25 },
    { "影视院线", "影业 影视 传媒", media, 6, 45, 60, 28, 7, 5, 42 },
    { "文化传媒", "传媒 文化", media, 12, 30, 55, 32, 9, 7, 32 },
    { "出版", "出版", media, 8, 14, 85, 34, 14, 11, 32 },
    { "广告营销", "传播 数营", media, 9, 33, 50, 14, 4, 7, 42 },
    { "教育", "教育", media, 6, 38, 45, 38, 9, 8, 48 },
    { "化学制药", "制药 药业 医药", medicine, 34, 30, 70, 55, 14, 10, 32 },
    { "中药", "药业 中药", medicine, 18, 27, 90, 55, 14, 11, 32 },
    { "生物制品", "生物 疫苗 生科", medicine, 14, 38, 90, 66, 20, 11, 24 },
    { "医疗器械", "医疗 医械 诊断", medicine, 28, 32, 75, 56, 19, 11, 24 },
    { "医疗服务", "医服 医院 眼科", medicine, 10, 42, 100, 38, 12, 12, 40 },
    { "医药商业", "医药 药房", medicine, 9, 17, 85, 14, 3, 9, 58 },
    { "白酒", "酒业 老窖", food, 9, 28, 450, 75, 33, 24, 28 },
    { "饮料乳品", "乳业 饮品", food, 8, 24, 110, 36, 10, 14, 42 },
    { "食品加工", "食品 味业", food, 16, 26, 70, 28, 9, 10, 33 },
    { "休闲食品", "食品 坚果", food, 7, 27, 55, 32, 8, 12, 35 },
    { "家用电器", "电器 家电", household, 18, 16, 80, 26, 8, 16, 55 },
    { "厨卫电器", "厨电 卫浴", household, 6, 18, 50, 38, 11, 12, 38 },
    { "家居用品", "家居 家具", household, 14, 20, 50, 32, 8, 10, 42 },
    { "纺织制造", "纺织 染整", household, 9, 18, 42, 18, 6, 7, 40 },
    { "服装家纺", "服饰 家纺", household, 14, 20, 45, 46, 8, 8, 38 },
    { "饰品", "珠宝 黄金", household, 5, 22, 60, 16, 4, 9, 45 },
    { "化妆品", "美妆 日化", household, 6, 36, 70, 58, 9, 10, 28 },
    { "造纸", "纸业", material, 7, 18, 60, 13, 4, 7, 55 },
    { "包装印刷", "包装 印务", material, 10, 19, 45, 20, 7, 8, 40 },
    { "零售", "百货 商业 超市", retail, 14, 24, 60, 26, 3, 5, 58 },
    { "互联网电商", "电商 优品", retail, 6, 34, 50, 24, 5, 8, 40 },
    { "旅游及酒店", "旅游 酒店 景区", retail, 10, 40, 75, 34, 9, 6, 45 },
    { "农产品加工", "粮油 农科", farming, 8, 26, 70, 10, 3, 7, 48 },
    { "种植业与林业", "种业 农业 林业", farming, 7, 38, 60, 18, 5, 5, 42 },
    { "养殖业", "牧业 农牧 水产", farming, 10, 28, 100, 14, 5, 8, 52 },
    { "农化制品", "农化 化肥", farming, 12, 15, 70, 20, 8, 10, 45 },
    { "化学原料", "化学 化工 氯碱", material, 16, 15, 70, 19, 8, 9, 42 },
    { "化学制品", "新材 化工 科材", material, 34, 26, 55, 22, 8, 8, 38 },
    { "化学纤维", "化纤 纤维", material, 8, 18, 75, 11, 4, 6, 55 },
    { "塑料制品", "塑业 高分", material, 14, 28, 48, 19, 6, 7, 40 },
    { "橡胶制品", "橡胶 轮胎", material, 7, 19, 60, 20, 8, 9, 45 },
    { "非金属材料", "石墨 碳材", material, 5, 30, 60, 24, 10, 7, 35 },
    { "钢铁", "钢铁 特钢 钢管", material, 14, 12, 130, 7, 2, 5, 58 },
    { "工业金属", "铜业 铝业 金属", material, 15, 15, 130, 10, 4, 10, 52 },
    { "贵金属", "黄金 矿业", material, 5, 26, 200, 16, 7, 10, 42 },
    { "小金属", "钨业 稀土 钼业 锂业", material, 9, 24, 110, 20, 8, 10, 42 },
    { "煤炭开采", "煤业 煤电 能源", fuel, 12, 8, 260, 34, 15, 14, 48 },
    { "石油加工贸易", "石化 油服", fuel, 9, 13, 350, 18, 5, 9, 50 },
    { "燃气", "燃气 天然", fuel, 8, 14, 65, 15, 5, 9, 52 },
    { "电力", "电力 水电 发电", power, 22, 17, 190, 24, 11, 8, 62 },
    { "光伏设备", "光伏 阳能 硅业", newEnergy, 16, 20, 140, 19, 7, 9, 58 },
    { "风电设备", "风电 重装", newEnergy, 9, 24, 75, 18, 6, 7, 55 },
    { "电池", "电池 动力 储能", newEnergy, 22, 25, 100, 19, 6, 9, 55 },
    { "电网设备", "电气 电缆 变压", machinery, 26, 26, 60, 24, 8, 9, 48 },
    { "电机", "电机 微电机", machinery, 8, 30, 50, 22, 7, 8, 42 },
    { "通用设备", "机械 精工 机床 泵业", machinery, 40, 30, 45, 26, 8, 8, 40 },
    { "专用设备", "装备 重工 机电", machinery, 34, 28, 50, 30, 9, 8, 43 },
    { "自动化设备", "机器人 自控 智控", machinery, 16, 38, 60, 33, 9, 8, 42 },
    { "工程机械", "重工 工程", machinery, 8, 15, 110, 25, 8, 10, 55 },
    { "仪器仪表", "仪表 仪器 测控", machinery, 12, 36, 48, 42, 13, 9, 30 },
    { "军工电子", "航电 防务", machinery, 12, 48, 75, 38, 12, 7, 34 },
    { "航空航天", "航空 航天", machinery, 10, 55, 120, 18, 6, 5, 50 },
    { "汽车整车", "汽车 客车", machinery, 8, 22, 350, 15, 4, 8, 60 },
    { "汽车零部件", "汽配 股份 传动", machinery, 38, 24, 55, 21, 7, 9, 44 },
    { "环保", "环保 环境 水务", building, 24, 20, 50, 27, 8, 6, 55 },
    { "建筑材料", "水泥 建材 玻璃", building, 16, 15, 80, 23, 8, 8, 42 },
    { "建筑装饰", "建设 装饰 设计", building, 22, 14, 60, 11, 3, 7, 74 },
    { "房地产", "地产 置业 城投", building, 22, 12, 90, 18, 5, 5, 74 },
    { "港口航运", "港口 航运 海运", transport, 12, 12, 90, 30, 18, 9, 40 },
    { "公路铁路", "高速 铁路", transport, 9, 13, 150, 36, 26, 8, 45 },
    { "机场航空", "机场 航空", transport, 5, 35, 200, 14, 5, 5, 65 },
    { "物流", "物流 速运", transport, 12, 20, 75, 9, 3, 8, 48 },
    { "综合", "集团 控股 实业", everyBusiness, 8, 35, 50, 22, 6, 5, 48 },
};

constexpr unsigned factory = machinery | material | energy;

constexpr Theme themes[] = {
    // the first ones carry the name of an industry
    { "白酒", food, 2 }, { "光伏", newEnergy | power, 8 }, { "中药", medicine, 3 }, { "半导体", technology, 8 }, { "环保", building, 7 },
    { "煤炭开采", fuel, 9 }, { "游戏", technology, 3 }, { "物流", transport, 3 },
    // technology
    { "人工智能", technology, 12 }, { "大模型", technology, 6 }, { "算力租赁", technology, 4 }, { "云计算", technology, 10 }, { "大数据", technology, 10 },
    { "数据中心", technology, 7 }, { "数字经济", technology, 9 }, { "数字货币", technology | finance, 5 }, { "区块链", technology | finance, 7 },
    { "元宇宙", technology | media, 6 }, { "虚拟现实", technology, 6 }, { "信创", technology, 7 }, { "国产软件", technology, 6 }, { "操作系统", technology, 3 },
    { "网络安全", technology, 6 }, { "量子科技", technology, 2 }, { "第三代半导体", technology, 5 }, { "先进封装", technology, 4 },
    { "光刻胶", technology | material, 3 }, { "存储芯片", technology, 4 }, { "汽车芯片", technology, 4 }, { "传感器", technology | machinery, 5 },
    { "柔性屏", technology, 3 }, { "折叠屏", technology, 3 }, { "无线耳机", technology, 3 }, { "智能穿戴", technology, 5 }, { "智能音箱", technology, 2 },
    { "智能家居", technology | household, 6 }, { "物联网", technology, 9 }, { "工业互联网", technology | machinery, 6 }, { "第五代通信", technology, 9 },
    { "第六代通信", technology, 3 }, { "光模块", technology, 4 }, { "光纤", technology, 3 }, { "卫星导航", technology | machinery, 5 },
    { "卫星互联网", technology | machinery, 4 }, { "边缘计算", technology, 4 }, { "人脸识别", technology, 3 }, { "语音识别", technology, 3 },
    { "机器视觉", technology | machinery, 4 }, { "数字孪生", technology, 4 }, { "电子竞技", technology | media, 2 }, { "短视频", technology | media, 3 },
    { "网红直播", technology | media, 4 }, { "知识产权", technology | media, 2 }, { "在线教育", technology | media, 4 }, { "智慧城市", technology | building, 7 },
    { "智慧政务", technology, 4 }, { "智慧医疗", technology | medicine, 4 }, { "移动支付", technology | finance, 4 }, { "跨境支付", technology | finance, 3 },
    { "金融科技", technology | finance, 5 }, { "印制电路板", technology, 4 }, { "铜箔", technology | material, 2 }, { "玻璃基板", technology | material, 2 },
    { "显示驱动", technology, 2 }, { "射频器件", technology, 2 }, { "碳化硅", technology | material, 3 }, { "氮化镓", technology, 3 },
    { "液冷服务器", technology, 3 }, { "服务器", technology, 4 }, { "数据要素", technology, 5 }, { "智能座舱", technology | machinery, 4 },
    // medicine
    { "创新药", medicine, 7 }, { "仿制药", medicine, 4 }, { "疫苗", medicine, 4 }, { "基因测序", medicine, 3 }, { "细胞治疗", medicine, 3 },
    { "体外诊断", medicine, 4 }, { "医疗美容", medicine | household, 4 }, { "民营医院", medicine, 3 }, { "辅助生殖", medicine, 2 }, { "眼科医疗", medicine, 2 },
    { "牙科医疗", medicine, 2 }, { "高端器械", medicine, 4 }, { "医药电商", medicine, 3 }, { "血液制品", medicine, 2 }, { "减肥药", medicine, 3 },
    { "维生素", medicine, 2 }, { "原料药", medicine, 5 }, { "抗流感", medicine, 3 }, { "养老产业", medicine | retail | building, 5 },
    { "合成生物", medicine | material, 4 }, { "重组蛋白", medicine, 2 }, { "阿尔茨海默", medicine, 2 }, { "肝炎治疗", medicine, 2 },
    { "医疗信息化", medicine | technology, 3 },
    // energy
    { "锂电池", newEnergy | material, 9 }, { "钠离子电池", newEnergy | material, 4 }, { "固态电池", newEnergy | material, 4 },
    { "燃料电池", newEnergy | machinery, 4 }, { "氢能源", energy | machinery, 6 }, { "储能", newEnergy | power | machinery, 8 },
    { "充电桩", newEnergy | power | machinery, 5 }, { "换电", newEnergy | machinery, 3 }, { "特高压", power | machinery, 4 },
    { "智能电网", power | machinery, 6 }, { "虚拟电厂", power | newEnergy, 4 }, { "风电", newEnergy | power, 6 }, { "海上风电", newEnergy | power, 3 },
    { "核电", power | machinery, 5 }, { "可控核聚变", power | machinery, 2 }, { "水电", power, 8 }, { "抽水蓄能", power | building, 3 },
    { "生物质能", fuel | power | building, 4 }, { "页岩气", fuel, 6 }, { "天然气", fuel, 9 }, { "煤化工", fuel | material, 4 },
    { "碳中和", energy | building, 8 }, { "碳交易", energy | finance, 3 }, { "绿色电力", newEnergy | power, 6 }, { "逆变器", newEnergy, 3 },
    { "异质结电池", newEnergy, 3 }, { "钙钛矿电池", newEnergy, 3 }, { "光热发电", newEnergy | power, 2 }, { "电力改革", power, 8 },
    { "盐湖提锂", newEnergy | material, 2 }, { "电池回收", newEnergy | building, 3 }, { "超级电容", newEnergy | technology, 2 },
    { "可再生能源", newEnergy | power, 3 },
    // consumer goods
    { "新零售", retail | food, 5 }, { "社区团购", retail | food, 3 }, { "跨境电商", retail | household | transport, 5 }, { "预制菜", food | farming, 4 },
    { "人造肉", food | farming, 2 }, { "啤酒", food, 2 }, { "乳业", food, 2 }, { "调味品", food, 2 }, { "电子烟", technology | household, 3 },
    { "宠物经济", food | household, 3 }, { "婴童概念", food | household, 3 }, { "体育产业", household | media | retail, 4 },
    { "冰雪产业", retail | household, 2 }, { "免税店", retail, 3 }, { "旅游概念", retail, 4 }, { "夜间经济", retail, 2 }, { "露营经济", retail | household, 2 },
    { "文化产业", media, 3 }, { "动漫", media, 2 }, { "家电下乡", household, 2 }, { "扫地机器人", household | machinery, 2 }, { "职业教育", media, 3 },
    { "彩票", technology | media, 2 }, { "黄金珠宝", household | material, 2 }, { "化妆品", household, 2 }, { "代糖", food | material, 2 },
    { "纺织面料", household, 2 }, { "银发经济", medicine | household | retail, 3 },
    // materials
    { "稀土永磁", material, 4 }, { "石墨烯", material, 4 }, { "碳纤维", material, 3 }, { "超导", material, 2 }, { "培育钻石", material, 2 },
    { "锂矿", material, 3 }, { "钴矿", material, 2 }, { "镍矿", material, 2 }, { "铜矿", material, 2 }, { "黄金", material, 3 }, { "小金属概念", material, 3 },
    { "有机硅", material, 3 }, { "氟化工", material, 3 }, { "磷化工", material | farming, 3 }, { "钛白粉", material, 2 }, { "可降解塑料", material, 3 },
    { "工业气体", material, 2 }, { "涂料", material | building, 2 }, { "靶材", material | technology, 2 }, { "高温合金", material, 2 },
    { "钒电池", material | newEnergy, 2 }, { "纳米材料", material, 2 }, { "复合集流体", material | newEnergy, 2 },
    // machinery, vehicles, defence
    { "机器人", machinery | technology, 9 }, { "人形机器人", machinery | technology, 7 }, { "减速器", machinery, 4 }, { "丝杠", machinery, 2 },
    { "工业母机", machinery, 5 }, { "数控机床", machinery, 3 }, { "新能源汽车", machinery | newEnergy, 14 }, { "无人驾驶", machinery | technology, 7 },
    { "汽车热管理", machinery, 3 }, { "一体化压铸", machinery | material, 3 }, { "汽车电子", machinery | technology, 6 }, { "车联网", machinery | technology, 5 },
    { "飞行汽车", machinery, 3 }, { "低空经济", machinery | transport, 7 }, { "无人机", machinery, 5 }, { "大飞机", machinery, 4 }, { "航空发动机", machinery, 3 },
    { "商业航天", machinery, 4 }, { "军工", machinery, 8 }, { "军民融合", machinery | technology, 6 }, { "海工装备", machinery | fuel, 3 },
    { "船舶制造", machinery, 2 }, { "轨道交通", machinery | transport, 4 }, { "高铁", machinery | transport, 4 }, { "三维打印", machinery, 4 },
    { "激光", machinery | technology, 4 }, { "智能物流", machinery | transport, 3 }, { "冷链物流", transport | food, 2 }, { "空气能热泵", machinery, 2 },
    { "核污染防治", building | machinery, 2 },
    // building and land
    { "一带一路", building | machinery | transport, 9 }, { "雄安新区", building, 5 }, { "装配式建筑", building, 3 }, { "海绵城市", building, 3 },
    { "地下管网", building, 3 }, { "污水处理", building, 4 }, { "土壤修复", building, 3 }, { "垃圾分类", building, 3 }, { "固废处理", building, 3 },
    { "租售同权", building, 2 }, { "物业管理", building, 2 }, { "旧城改造", building, 3 }, { "水利", building, 4 }, { "节能环保", building | factory, 5 },
    // farming
    { "乡村振兴", farming | building, 5 }, { "转基因", farming, 2 }, { "猪肉", farming, 3 }, { "鸡肉", farming, 2 }, { "粮食概念", farming, 3 },
    { "水产养殖", farming, 2 }, { "土地流转", farming | building, 2 }, { "化肥", farming | material, 2 }, { "生态农业", farming, 2 },
    // finance and every business
    { "互联网金融", finance | technology, 4 }, { "参股银行", finance | factory | building, 6 }, { "参股券商", finance | factory, 5 },
    { "参股保险", finance | factory, 3 }, { "参股新三板", everyBusiness, 4 }, { "创投", finance | everyBusiness, 5 }, { "期货概念", finance, 2 },
    { "融资融券", everyBusiness, 26 }, { "国企改革", everyBusiness, 14 }, { "央企改革", everyBusiness, 7 }, { "专精特新", technology | factory, 16 },
    { "高送转", everyBusiness, 4 }, { "股权转让", everyBusiness, 5 }, { "回购增持", everyBusiness, 7 }, { "员工持股", everyBusiness, 6 },
    { "自贸区", transport | building | retail, 4 }, { "粤港澳大湾区", everyBusiness, 6 }, { "长三角一体化", everyBusiness, 7 }, { "成渝经济圈", everyBusiness, 3 },
    { "海南自贸港", everyBusiness, 2 }, { "业绩预增", everyBusiness, 8 }, { "独角兽", technology, 2 }, { "毫米波雷达", technology | machinery, 2 },
    { "安防", technology, 4 },
};

constexpr const char* regions[] = { "北京", "天津", "河北", "山西", "内蒙古", "辽宁", "吉林", "黑龙江", "上海", "江苏", "浙江",
                                    "安徽", "福建", "江西", "山东", "河南", "湖北", "湖南", "广东", "广西", "海南", "重庆",
                                    "四川", "贵州", "云南", "西藏", "陕西", "甘肃", "青海", "宁夏", "新疆" };

constexpr const char* beginnings[] = {
    "安", "奥", "宝", "博", "北", "柏", "长", "诚", "晨", "川", "春", "楚", "东", "德", "鼎", "大", "迪", "恩", "福", "方", "飞", "丰", "富", "国",
    "光", "广", "冠", "高", "桂", "华", "海", "恒", "弘", "汉", "和", "浩", "宏", "金", "江", "嘉", "锦", "京", "佳", "巨", "凯", "康", "科", "昆",
    "联", "龙", "隆", "立", "利", "蓝", "岭", "绿", "明", "茂", "美", "闽", "南", "宁", "诺", "欧", "鹏", "普", "平", "秦", "启", "青", "齐", "瑞",
    "荣", "润", "仁", "盛", "三", "山", "顺", "申", "思", "世", "双", "松", "天", "泰", "通", "同", "腾", "万", "伟", "维", "文", "武", "新", "兴",
    "信", "祥", "星", "旭", "雪", "永", "远", "云", "亚", "益", "银", "宇", "裕", "元", "中", "正", "兆", "众", "泽", "智", "志", "振", "紫",
};

constexpr const char* middles[] = {
    "安", "邦", "辰", "达", "德", "鼎", "尔", "发", "帆", "峰", "丰", "孚", "孟", "冈", "格", "谷", "海", "禾", "恒", "辉", "汇", "吉", "佳", "江",
    "捷", "晶", "景", "凯", "康", "科", "朗", "力", "立", "利", "林", "陵", "隆", "迈", "茂", "铭", "能", "宁", "诺", "鹏", "普", "奇", "启", "强",
    "泉", "荣", "瑞", "润", "森", "山", "尚", "晟", "石", "顺", "泰", "特", "天", "通", "拓", "威", "沃", "翔", "新", "兴", "信", "旭", "雅", "阳",
    "耀", "业", "宜", "益", "盈", "永", "宇", "元", "源", "远", "跃", "泽", "展", "正", "志", "舟", "洲", "卓",
};
} // namespace

std::span<const Industry>    industryTable()  { return industries; }
std::span<const Theme>       themeTable()     { return themes; }
std::span<const char* const> regionTable()    { return regions; }
std::span<const char* const> nameBeginnings() { return beginnings; }
std::span<const char* const> nameMiddles()    { return middles; }

} // namespace market
